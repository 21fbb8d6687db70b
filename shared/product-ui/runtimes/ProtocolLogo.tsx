/*
 * Chooses the picture for an agent tool's protocol: a provider's logo, the product's own mark or a
 * terminal icon.
 */
import Terminal from "lucide-react/icons/terminal";
import { assetPath, pageFilePath } from "../components/assetPath.ts";
import { agentCliKindLabel } from "../skills/list/agentCliKinds.ts";

/**
 * Two protocols may share a file, as those with "google.svg" do.
 */
const LOGOS: ReadonlyMap<string, string> = new Map([
  ["ANTIGRAVITY", "google.svg"],
  ["CLAUDE_CODE", "anthropic.svg"],
  ["CODEBUDDY", "tencent.svg"],
  ["CODEX", "openai.svg"],
  ["GEMINI", "google.svg"],
  ["KIMI", "kimi.svg"],
]);

/** Of an agent tool's maker; an icon stands for those whose logo isn't shipped. */
export function ProtocolLogo({ protocol }: { readonly protocol: string }) {
  const label = agentCliKindLabel(protocol);
  const file = LOGOS.get(protocol);
  // "CV_AGENT" has no entry in the map but does have a picture, so without this exception it would
  // end up with the icon.
  if (!file && protocol !== "CV_AGENT")
    return <Terminal role="img" aria-label={label} className="size-4 shrink-0 text-muted" />;
  return (
    <img
      alt={label}
      src={
        file
          ? assetPath(`provider-logos/light/${file}`)
          : pageFilePath("brand/corvane-logo-mark-transparent.png")
      }
      className="size-4 shrink-0 rounded-sm object-contain"
    />
  );
}
