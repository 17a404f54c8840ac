/*
 * Encodes a text as a QR code and draws it as one SVG path, scaled from its own units to the
 * wanted size.
 */
import { useMemo } from "react";
import { encodeQr, qrSvgPath } from "./qr-code.ts";

interface QrCodeProps {
  value: string;
  size: number;
  label: string;
}

/** A QR code. It is black on white with every theme, because cameras need that. */
export function QrCode({ value, size, label }: QrCodeProps) {
  // Encoding is repeated only for a new `value`. A throw becomes null, and the text below replaces
  // the picture.
  const picture = useMemo(() => {
    try {
      return qrSvgPath(encodeQr(value));
    } catch {
      return null;
    }
  }, [value]);
  if (!picture) return <p>Couldn’t render a QR code — use the link instead.</p>;

  const { d, side } = picture;
  return (
    <svg
      role="img"
      aria-label={label}
      width={size}
      height={size}
      viewBox={`0 0 ${side} ${side}`}
      shapeRendering="crispEdges"
    >
      <rect width={side} height={side} fill="#ffffff" />
      <path d={d} fill="#000000" />
    </svg>
  );
}
