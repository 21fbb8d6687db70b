/*
 * Draws a text as a QR code in a single SVG path, with a view box counted in modules so that the
 * class alone sets the size on screen.
 */
import { useMemo } from "react";
import { encode } from "uqr";

/** Dark on light in every theme, since not every phone reads the opposite. */
export function QrCode({ text, label }: { readonly text: string; readonly label: string }) {
  const { size, path } = useMemo(() => {
    const { data, size } = encode(text, { border: 2 });
    // Each dark module becomes a unit square: column 3 in row 2 gives M3 2h1v1h-1z. Light ones add
    // nothing.
    const cells = data.flatMap((row, y) => row.map((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : "")));
    return { size, path: cells.join("") };
  }, [text]);
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox={`0 0 ${size} ${size}`}
      shapeRendering="crispEdges"
      className="size-52 rounded-lg border border-line bg-white"
    >
      <path d={path} fill="#000" />
    </svg>
  );
}
