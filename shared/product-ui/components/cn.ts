import { extendTailwindMerge } from "tailwind-merge";

/** Joins class names, skipping falsy ones; of two conflicting Tailwind classes the later wins. */
export const cn = extendTailwindMerge({
  extend: {
    theme: {
      shadow: ["raised", "overlay"],
      animate: ["appear", "fade", "float", "shimmer", "slide-in", "sweep", "turn"],
    },
  },
});
