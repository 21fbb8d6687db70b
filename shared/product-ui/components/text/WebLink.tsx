import { namesAddress } from "@corvane/client-sdk/text/namedAddresses.ts";
import { createContext, use, type ComponentProps, type MouseEvent } from "react";

/** Whether its reader knows an address without seeing it: they have typed it, or a search has found it. */
export const KnownAddressContext = createContext<(address: string) => boolean>(() => false);

/**
 * A link in a text that an agent may have written. The host shows the address before it opens, unless the link itself
 * does or the reader knows it: an agent may have been told to write into it what it has read.
 */
export function WebLink(link: ComponentProps<"a">) {
  const isKnown = use(KnownAddressContext);
  // What the reader knows may have come after the text.
  const judge = ({ currentTarget: { href, textContent, dataset } }: MouseEvent<HTMLAnchorElement>) => {
    if (namesAddress(textContent, href) || isKnown(href)) delete dataset["composed"];
    else dataset["composed"] = "";
  };
  return (
    <a
      data-composed=""
      target="_blank"
      rel="noreferrer"
      onClick={judge}
      onAuxClick={judge}
      onContextMenu={judge}
      title={link.href}
      {...link}
    />
  );
}
