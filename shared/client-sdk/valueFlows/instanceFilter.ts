import { isString } from "../validation/values.ts";

interface ValueFlowInstance {
  readonly id: string;
  readonly status: string;
  readonly publishedId: string;
  readonly inputs: Readonly<Record<string, unknown>>;
}

export function filterValueFlowInstances<Instance extends ValueFlowInstance>(
  instances: readonly Instance[],
  published: readonly { readonly id: string; readonly name: string }[],
  filter: { readonly status: string; readonly query: string },
): Instance[] {
  const query = filter.query.trim().toLocaleLowerCase("zh-CN");
  const names = new Map(published.map(({ id, name }) => [id, name]));
  const searchText = ({ id, publishedId, inputs }: Instance) =>
    [
      id,
      names.get(publishedId) ?? "",
      ...Object.keys(inputs),
      ...Object.values(inputs).map((value) => (isString(value) ? value : JSON.stringify(value))),
    ]
      .join("\n")
      .toLocaleLowerCase("zh-CN");
  return instances.filter(
    (instance) =>
      (filter.status === "ALL" || filter.status === instance.status) && searchText(instance).includes(query),
  );
}
