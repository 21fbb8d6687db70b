import type { ComponentType, ReactNode, SVGProps } from "react";
import { cn } from "./cn.ts";

/** An icon component, as the default export of `lucide-react/icons/<name>`. */
export type Icon = ComponentType<Pick<SVGProps<SVGSVGElement>, "className" | "aria-hidden">>;

/** A 16 px icon beside a text that already says what it means. */
export const decorativeIcon = (Glyph: Icon | undefined, className?: string): ReactNode =>
  Glyph && <Glyph aria-hidden="true" className={cn("size-4 shrink-0", className)} />;
