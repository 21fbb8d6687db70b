/** What the canvas has drawn, by id: the wiki's own drawing inside each node, and each edge. */
export function collectGraphElements(container: Element) {
  const nodes = new Map<string, Element>();
  const edges = new Map<string, Element>();
  for (const element of container.querySelectorAll<HTMLElement>(".react-flow__node[data-id]")) {
    const drawing = element.querySelector(".personal-wiki-graph-node");
    if (drawing) nodes.set(element.dataset["id"] as string, drawing);
  }
  for (const element of container.querySelectorAll<SVGElement>(".react-flow__edge[data-id]"))
    edges.set(element.dataset["id"] as string, element);
  return { nodes, edges };
}
