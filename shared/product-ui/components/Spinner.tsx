import LoaderCircle from "lucide-react/icons/loader-circle";

/** Only drawn: the text beside it, or aria-busy, says what is going on. */
export function Spinner({ className = "size-4" }: { readonly className?: string }) {
  return <LoaderCircle aria-hidden="true" data-slot="spinner" className={`animate-turn ${className}`} />;
}
