import type { CDPSession, Page } from "playwright-core";

interface AxNode {
  readonly nodeId: string;
  readonly parentId?: string;
  readonly role?: { readonly value: string };
  readonly name?: { readonly value: string };
  readonly description?: { readonly value: string };
  readonly properties?: readonly { readonly name: string; readonly value: { readonly value: unknown } }[];
}

/** What a screen reader gets of a page: Chromium's own accessibility tree. */
export async function listenTo(page: Page) {
  const session: CDPSession = await page.context().newCDPSession(page);
  const read = async () =>
    (await session.send("Accessibility.getFullAXTree")).nodes as unknown as readonly AxNode[];
  const property = ({ properties = [] }: AxNode, name: string) =>
    properties.find((each) => each.name === name)?.value.value;
  return {
    /** The control that has the focus, such as `button Send`, with its description after a colon. */
    focused: async (): Promise<string> => {
      const node = (await read()).findLast((each) => property(each, "focused") === true);
      const description = node?.description?.value;
      return `${node?.role?.value} ${node?.name?.value}${description ? `: ${description}` : ""}`;
    },
    /** The texts that are read out without being gone to. */
    heard: async (): Promise<string[]> => {
      const nodes = await read();
      const byId = new Map(nodes.map((node) => [node.nodeId, node]));
      function isLive(node: AxNode | undefined): boolean {
        const live = node && property(node, "live");
        return live === undefined
          ? node !== undefined && isLive(byId.get(node.parentId ?? ""))
          : live !== "off";
      }
      return nodes
        .filter((node) => node.role?.value === "StaticText" && isLive(node))
        .map((node) => node.name?.value ?? "");
    },
  };
}
