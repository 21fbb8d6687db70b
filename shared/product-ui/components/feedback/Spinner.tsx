import LoaderCircle from "lucide-react/icons/loader-circle";
import { cn } from "../cn.ts";

/** Decorative: the text beside it, or `aria-busy`, says what is going on. */
export function Spinner({ className }: { readonly className?: string }) {
  return (
    <LoaderCircle
      aria-hidden="true"
      data-slot="spinner"
      className={cn("size-4 shrink-0 animate-turn", className)}
    />
  );
}
