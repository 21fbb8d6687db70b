import { cn } from "../components/cn.ts";

/** Quiet hills behind the companion, in the theme's colours. */
export const Landscape = ({ className }: { readonly className?: string }) => (
  <svg
    aria-hidden="true"
    viewBox="0 0 420 168"
    preserveAspectRatio="xMidYMax slice"
    className={cn("pointer-events-none bg-accent-soft text-accent", className)}
  >
    <circle cx="246" cy="58" r="13" className="text-warning" fill="currentColor" opacity="0.35" />
    <path
      d="M0 128 C50 104 84 96 128 112 S214 76 262 84 S352 118 420 92 V168 H0 Z"
      fill="currentColor"
      opacity="0.12"
    />
    <path
      d="M0 146 C62 126 118 134 172 140 S284 108 334 118 S392 138 420 130 V168 H0 Z"
      fill="currentColor"
      opacity="0.2"
    />
    <path d="M0 160 C86 148 160 158 232 154 S352 140 420 150 V168 H0 Z" fill="currentColor" opacity="0.28" />
  </svg>
);
