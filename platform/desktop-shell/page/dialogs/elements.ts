/**
 * Builds the DOM nodes of the dialogs: `element` makes an HTML element with its properties and
 * children in one call, and `icon` draws one of the named line drawings as an SVG picture.
 */
type Properties<Name extends keyof HTMLElementTagNameMap> = Partial<
  Omit<HTMLElementTagNameMap[Name], "style" | "children">
>;

export function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Properties<Name>,
  ...children: readonly (Node | string)[]
): HTMLElementTagNameMap[Name] {
  // These are set as DOM properties, not attributes, so a class is given as `className`.
  const made = Object.assign(document.createElement(name), properties);
  made.append(...children);
  return made;
}

/**
 * Shapes used in several drawings. Another path can be appended directly, because each begins with
 * an absolute move, "M".
 */
const folder = "M3 6.5a2 2 0 0 1 2-2h4.2l2.3 2.5H19a2 2 0 0 1 2 2V18a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z";
const file =
  "M6 3h8l5 5v11.5a1.5 1.5 0 0 1-1.5 1.5h-11A1.5 1.5 0 0 1 5 19.5V4.5A1.5 1.5 0 0 1 6.5 3M14 3v5h5";

/** Line drawings on a field of 24 by 24. */
const drawings = {
  folder,
  file,
  home: "M3.5 11 12 3.5l8.5 7.5M5.5 9.5V20h13V9.5M10 20v-6h4v6",
  desktop: "M3 4.5h18v12H3zM8.5 20.5h7M12 16.5v4",
  documents: `${file}M8.5 13h7M8.5 16.5h7`,
  downloads: "M12 4v11M7.5 11l4.5 4.5 4.5-4.5M4 20h16",
  computer: "M3 13.5h18V19H3zM3 13.5 6 5h12l3 8.5M7 16.25h.01",
  up: "M12 19V5.5M6 11.5l6-6 6 6",
  newFolder: `${folder}M12 10.5v6M9 13.5h6`,
  hidden:
    "M2.5 12S6 5.5 12 5.5 21.5 12 21.5 12 18 18.5 12 18.5 2.5 12 2.5 12zM12 9.2a2.8 2.8 0 1 0 0 5.6 2.8 2.8 0 0 0 0-5.6z",
  info: "M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM12 11v5M12 7.8h.01",
  warning: "M12 3.5 21.5 20h-19zM12 10v4.5M12 17.2h.01",
  error: "M12 3a9 9 0 1 0 0 18 9 9 0 0 0 0-18zM9 9l6 6M15 9l-6 6",
} as const;

export type Drawing = keyof typeof drawings;

export function icon(name: Drawing): SVGSVGElement {
  // Without the SVG namespace the browser would create unknown HTML elements and draw nothing.
  const space = "http://www.w3.org/2000/svg";
  const picture = document.createElementNS(space, "svg");
  picture.setAttribute("viewBox", "0 0 24 24");
  // An SVG element's `className` is not a plain string, so the class is set as an attribute.
  picture.setAttribute("class", `icon ${name}`);
  picture.ariaHidden = "true";
  const line = document.createElementNS(space, "path");
  line.setAttribute("d", drawings[name]);
  picture.append(line);
  return picture;
}
