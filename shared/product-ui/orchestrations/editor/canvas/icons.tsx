import { orchestrationComponents } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { componentIcon } from "../../componentIcons.ts";

const idOf = (componentKey: string) => `orchestration-icon-${componentKey}`;

const known = new Set<string>(orchestrationComponents.map(({ key }) => key));
const UNKNOWN = "unknown";

/** Each component's icon once, for `NodeIcon` to refer to. */
export const NodeIcons = () => (
  <svg aria-hidden="true" className="absolute size-0">
    {[...known, UNKNOWN].map((key) => {
      const Icon = componentIcon(key);
      return (
        <symbol key={key} id={idOf(key)} viewBox="0 0 24 24">
          <Icon aria-hidden="true" />
        </symbol>
      );
    })}
  </svg>
);

/** Two elements instead of a dozen, which hundreds of nodes notice. */
export const NodeIcon = ({ componentKey }: { readonly componentKey: string }) => (
  <svg aria-hidden="true" className="size-4">
    <use href={`#${idOf(known.has(componentKey) ? componentKey : UNKNOWN)}`} />
  </svg>
);
