/**
 * Draws simple faces as inline SVG from a few shared paths and a table of colours. The index alone
 * decides everything: it selects the palette, and its parity the hair. Shapes are painted back to
 * front, so long hair goes in before clothes and face, and the fringe or short hair last.
 */
const SHORT_HAIR =
  "M12.5 17c-1-6 2.5-9.5 7.5-9.5s8.5 3.5 7.5 9.5c-1-2-1.5-3.5-2-4.5-3 1.5-7 1.5-11 0-.5 1-1 2.5-2 4.5Z";
const FRINGE = "M12.5 18c-1-7 3-10.5 7.5-10.5s8.5 3.5 7.5 10.5c-4-.5-8-2.5-10-5.5-1 2.5-2.5 4.5-5 5.5Z";
/**
 * Reaches from the crown down to the shoulders, and would hide the face if it were painted after
 * it.
 */
const LONG_HAIR = "M11 17a9 9.5 0 0 1 18 0l1 11H10Z";

/** Odd presets have short hair, even ones long. Being pictures, they do not follow the theme. */
const PALETTES = [
  { ground: "#cfe6f2", clothes: "#196a8d", skin: "#f3cfb0", hair: "#2b2b33" },
  { ground: "#fbdcd5", clothes: "#c2513c", skin: "#f6d7bd", hair: "#4a2c22" },
  { ground: "#d3ecdf", clothes: "#2b7a58", skin: "#d9a679", hair: "#33241c" },
  { ground: "#f9e8c2", clothes: "#b9822a", skin: "#f3cfb0", hair: "#24242c" },
  { ground: "#dde1e6", clothes: "#3d4c57", skin: "#f6d7bd", hair: "#8a8f96" },
  { ground: "#e4dcf3", clothes: "#6c55a3", skin: "#b9805a", hair: "#1f1a1a" },
  { ground: "#f8dfc8", clothes: "#34507a", skin: "#9c6644", hair: "#1f1a1a" },
  { ground: "#cdebea", clothes: "#1f7c7c", skin: "#f6d7bd", hair: "#9a5a2c" },
] as const;

/**
 * Has to stay even: `IdentityAvatar` takes a remainder by it and expects even indexes to remain
 * even.
 */
export const PORTRAIT_COUNT = PALETTES.length;

/** The built-in picture of the presets `member-01` to `member-08`, by index from 0. */
export function Portrait({ index }: { readonly index: number }) {
  // An index outside the table gets the first palette instead of failing.
  const { ground, clothes, skin, hair } = PALETTES[index] ?? PALETTES[0];
  const longHair = index % 2 === 1;
  return (
    <svg viewBox="0 0 40 40" data-portrait={index} className="size-full" style={{ background: ground }}>
      {longHair && <path d={LONG_HAIR} fill={hair} />}
      <path d="M6 41c0-8 6-12.5 14-12.5S34 33 34 41Z" fill={clothes} />
      <path d="M17 23h6v6a3 3 0 0 1-6 0Z" fill={skin} />
      <ellipse cx="20" cy="18" rx="7" ry="8" fill={skin} />
      <path d={longHair ? FRINGE : SHORT_HAIR} fill={hair} />
    </svg>
  );
}
