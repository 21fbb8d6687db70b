interface Linked {
  readonly id: string;
  readonly name: string;
  readonly parentId?: string | null | undefined;
}

export type TreeNode<Item> = Item & { readonly children: TreeNode<Item>[] };

/** Sorted by name on every level. A record with a missing parent, or on a loop of parents, is a root. */
export function buildParentTree<Item extends Linked>(
  records: readonly Item[],
  locale = "zh-CN",
): TreeNode<Item>[] {
  const { compare } = new Intl.Collator(locale, { numeric: true });
  const sorted = records.toSorted((first, second) => compare(first.name, second.name));
  const nodes = new Map<string, TreeNode<Item>>(sorted.map((item) => [item.id, { ...item, children: [] }]));
  const parentOf = (node: Linked) => nodes.get(node.parentId ?? "");
  const isOnLoop = (node: Linked) => {
    const seen = new Set<Linked>();
    for (let next = parentOf(node); next && !seen.has(next); next = parentOf(next)) seen.add(next);
    return seen.has(node);
  };
  const roots: TreeNode<Item>[] = [];
  for (const node of nodes.values())
    (isOnLoop(node) ? roots : (parentOf(node)?.children ?? roots)).push(node);
  return roots;
}
