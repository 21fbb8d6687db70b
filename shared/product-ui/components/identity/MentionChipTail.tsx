/*
 * Picks the small picture at the end of a mention chip from the actor's type and category. Some
 * kinds have an image among the assets, the others an icon component.
 */
import Bot from "lucide-react/icons/bot";
import Workflow from "lucide-react/icons/workflow";
import { assetPath } from "../assetPath.ts";

interface MentionChipTailProps {
  readonly type: string;
  readonly category?: string | undefined;
}

function imageName({ type, category }: MentionChipTailProps): string | undefined {
  // Checked before the type, since a digital employee can be mentioned with the type AGENT and
  // would otherwise get the robot.
  if (category === "DIGITAL_EMPLOYEE") return "digital-employee";
  return type === "SQUAD" || type === "MEMBER" ? type.toLowerCase() : undefined;
}

/** The icon that ends a mention chip and says what kind of actor it names. */
export function MentionChipTail(props: MentionChipTailProps) {
  const name = imageName(props);
  // Used only when there is no image name; types not known here end up with the workflow icon.
  const Glyph = props.type === "AGENT" ? Bot : Workflow;
  return (
    <span aria-hidden="true" className="cvn-mention-chip__tail inline-flex shrink-0 align-middle">
      {name ? (
        <img
          alt=""
          data-mention-tail-icon={name}
          src={assetPath(`mention-tail-icons/${name}.svg`)}
          className="size-3.5"
        />
      ) : (
        <Glyph size={14} strokeWidth={1.8} />
      )}
    </span>
  );
}
