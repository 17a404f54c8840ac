import { useId } from "react";

const INK = "#13201f";

/** The people in the logo, from the back to the front. */
const FIGURES = [
  { x: 30, top: 46, radius: 10, eye: 2.2, color: "#6ee7c8" },
  { x: 70, top: 46, radius: 10, eye: 2.2, color: "#9b86d4" },
  { x: 44, top: 58, radius: 8, eye: 1.9, color: "#e8b45c" },
  { x: 56.5, top: 66, radius: 6.5, eye: 1.7, color: "#4fb8c9" },
];
const BASELINE = 92;
const ROOF = "M14 44 50 13 86 44";
const HEART =
  "M50 41.5c-5.6-3.9-8.3-6.9-8.3-10.1a4.3 4.3 0 0 1 8.3-1.6 4.3 4.3 0 0 1 8.3 1.6c0 3.2-2.7 6.2-8.3 10.1Z";

type Figure = (typeof FIGURES)[number];

export function BrandMark({ size = 44 }: { size?: number }) {
  // The id of a mask applies to the whole page, so each logo needs its own.
  const mask = `mark${useId().replace(/[^\w-]/g, "")}`;
  return (
    <svg width={size} height={size} viewBox="3 4 94 94" aria-hidden="true">
      <mask id={mask} maskUnits="userSpaceOnUse" x="0" y="0" width="100" height="100">
        <Roof color="#fff" />
        {FIGURES.map((figure) => (
          <path
            key={figure.x}
            d={outlineOf(figure)}
            fill="#fff"
            // The black line separates each person from those behind.
            stroke="#000"
            strokeWidth="3.5"
            paintOrder="stroke"
          />
        ))}
      </mask>
      <g transform="translate(0 2)" mask={`url(#${mask})`}>
        <Roof color="#ff7a5c" />
        {FIGURES.map((figure) => (
          <path key={figure.x} d={outlineOf(figure)} fill={figure.color} />
        ))}
        {FIGURES.map((figure) => (
          <Face key={figure.x} {...figure} />
        ))}
      </g>
    </svg>
  );
}

function Roof({ color }: { color: string }) {
  return (
    <>
      <path
        d={ROOF}
        fill="none"
        stroke={color}
        strokeWidth="9"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
      <path d={HEART} fill={color} />
    </>
  );
}

function Face({ x, top, radius, eye }: Figure) {
  const apart = radius * 0.42;
  const y = top + radius * 0.95;
  const smile = radius * 0.36;
  return (
    <>
      <circle cx={x - apart} cy={y} r={eye} fill={INK} />
      <circle cx={x + apart} cy={y} r={eye} fill={INK} />
      <path
        d={`M${x - smile} ${y + radius * 0.55}a${smile} ${smile} 0 0 0 ${smile * 2} 0`}
        fill="none"
        stroke={INK}
        strokeWidth="1.8"
        strokeLinecap="round"
      />
    </>
  );
}

/** The outline of a person: a half circle on top of a rectangle. */
function outlineOf({ x, top, radius }: Figure): string {
  return `M${x - radius} ${BASELINE}V${top + radius}a${radius} ${radius} 0 0 1 ${radius * 2} 0V${BASELINE}Z`;
}
