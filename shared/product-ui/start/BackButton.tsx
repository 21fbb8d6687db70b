import ArrowLeft from "lucide-react/icons/arrow-left";
import { Button } from "../components/buttons/Button.tsx";

/** Leads out of a panel's step, from above its title. */
export const BackButton = ({ label, onBack }: { readonly label: string; readonly onBack: () => void }) => (
  <Button tone="ghost" size="compact" className="-mt-2 mb-2 -ml-2.5 self-start text-muted" onClick={onBack}>
    <ArrowLeft aria-hidden="true" className="size-4" />
    {label}
  </Button>
);
