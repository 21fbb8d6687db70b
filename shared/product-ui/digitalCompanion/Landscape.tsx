import { cn } from "../components/cn.ts";

const HILLS = [
  "M150 96 C200 84 240 74 285 58 S360 36 420 34 V96 Z",
  "M90 96 C170 88 230 86 290 72 S380 58 420 62 V96 Z",
  "M0 96 C110 90 220 92 300 84 S390 78 420 80 V96 Z",
];

/** Quiet hills in the theme's colours. They rise on the right, where the companion stands; texts are on the left. */
export const Landscape = ({ className }: { readonly className?: string }) => (
  <svg
    aria-hidden="true"
    viewBox="0 0 420 96"
    preserveAspectRatio="none"
    className={cn("pointer-events-none bg-accent-soft text-accent", className)}
  >
    {HILLS.map((hill, index) => (
      <path key={hill} d={hill} fill="currentColor" opacity={0.14 + index * 0.08} />
    ))}
  </svg>
);
