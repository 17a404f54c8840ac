/*
 * Draws a two-way switch that turns the caller's boolean into the value of an option, and the
 * picked option back into a boolean.
 */
import { Segments } from "../../parts/Segments.tsx";

interface ClockFormatProps {
  use24h: boolean;
  onChange: (use24h: boolean) => void;
}

const FORMATS = [
  { value: "12h", label: "12h" },
  { value: "24h", label: "24h" },
] as const;

export function ClockFormat({ use24h, onChange }: ClockFormatProps) {
  return (
    <Segments
      label="Clock format"
      value={use24h ? "24h" : "12h"}
      options={FORMATS}
      onChange={(format) => onChange(format === "24h")}
    />
  );
}
