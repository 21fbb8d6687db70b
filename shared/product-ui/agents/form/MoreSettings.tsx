import ChevronDown from "lucide-react/icons/chevron-down";
import ChevronRight from "lucide-react/icons/chevron-right";
import { useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { useRefOncePer } from "../../data/useOncePer.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** What unfolds below the fold would seem to do nothing. */
const showBegin = (fields: Element) => fields.previousElementSibling?.scrollIntoView({ block: "start" });

const Unfolded = ({ children }: { readonly children: ReactNode }) => (
  <div ref={useRefOncePer(true, showBegin)} className="mt-3">
    {children}
  </div>
);

/** The fields that a new worker can do without, folded away at first. */
export function MoreSettings({ children }: { readonly children: ReactNode }) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button
        tone="ghost"
        icon={isOpen ? ChevronDown : ChevronRight}
        aria-expanded={isOpen}
        className="-ml-3 text-muted aria-expanded:bg-transparent"
        onClick={() => setOpen(!isOpen)}
      >
        {t("agents.create.more")}
      </Button>
      {isOpen && <Unfolded>{children}</Unfolded>}
    </>
  );
}
