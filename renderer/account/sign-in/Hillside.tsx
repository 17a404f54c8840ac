// The background of the account screens: hills with a few houses and lit windows.

const HILLS = {
  far: "M0 150C180 78 340 66 520 112S860 206 1060 128 1330 62 1440 96V320H0Z",
  middle: "M0 214C150 158 330 150 500 192S820 262 1000 204 1300 138 1440 176V320H0Z",
  near: "M0 262C220 222 380 246 600 268S1050 292 1210 258 1380 234 1440 240V320H0Z",
};

/** On the middle hill. There is nothing in the middle, where small windows show text. */
const HOUSES = [
  { x: 232, y: 172, size: 1 },
  { x: 306, y: 169, size: 0.72 },
  { x: 1118, y: 176, size: 0.8 },
  { x: 1202, y: 162, size: 1.1 },
];
/**
 * Each `x` is also the React key, so no two trees may share one. The point lies near the foot of
 * the trunk, which reaches 8 units below it before scaling, so that the middle hill covers its
 * end.
 */
const TREES = [
  { x: 176, y: 174, size: 0.9 },
  { x: 356, y: 171, size: 0.7 },
  { x: 1064, y: 192, size: 0.8 },
  { x: 1272, y: 158, size: 1 },
  { x: 1298, y: 158, size: 0.7 },
];

/**
 * SVG paints in document order: trees and houses come after the far hill and before the middle
 * one, which hides their feet. Moving them further down would leave them standing in front of it.
 */
export function Hillside() {
  // "slice" fills the box and crops the rest, keeping the bottom edge and the horizontal middle.
  // In a box of 720 by 320, only x from 360 to 1080 remains.
  return (
    <svg
      className="hillside"
      viewBox="0 0 1440 320"
      preserveAspectRatio="xMidYMax slice"
      aria-hidden="true"
    >
      <path className="hill-far" d={HILLS.far} />
      {TREES.map(({ x, y, size }) => (
        <g key={x} transform={`translate(${x} ${y}) scale(${size})`}>
          <path className="hill-trunk" d="M0 8V-16" />
          <ellipse className="hill-tree" cy="-28" rx="11" ry="17" />
        </g>
      ))}
      {HOUSES.map(({ x, y, size }) => (
        <g key={x} transform={`translate(${x} ${y}) scale(${size})`}>
          <path className="hill-wall" d="M-19 12V-24L0-40 19-24V12Z" />
          <path className="hill-roof" d="M-25-20 0-41 25-20" />
          <rect className="hill-window" x="-10" y="-20" width="8" height="10" rx="1.5" />
          <rect className="hill-window" x="3" y="-20" width="8" height="10" rx="1.5" />
        </g>
      ))}
      <path className="hill-middle" d={HILLS.middle} />
      <path className="hill-near" d={HILLS.near} />
    </svg>
  );
}
