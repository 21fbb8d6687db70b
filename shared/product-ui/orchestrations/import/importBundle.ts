import type {
  BundleBinding,
  BundleDependency,
  TransferPreview,
  TransferRequest,
  TransferResult,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";

type Preview = Pick<TransferPreview, "bundle" | "dependencies">;
/** By `dependencyKey`: what stands here for what the file names. */
export type ImportTargets = ReadonlyMap<string, string>;

export const dependencyKey = ({ sourceId, nodeId, field }: Omit<BundleBinding, "targetId">): string =>
  JSON.stringify([sourceId, nodeId, field]);

/** Those that the file itself doesn't satisfy. */
export const openDependencies = ({ bundle, dependencies }: Preview): BundleDependency[] => {
  const items = new Set(bundle.items.map(({ sourceId }) => sourceId));
  return dependencies.filter(({ type, originalId }) => type !== "orchestration" || !items.has(originalId));
};

/** What exists in this workspace too stands for itself. */
export const initialTargets = (preview: Preview): ImportTargets =>
  new Map(
    openDependencies(preview).flatMap((dependency) =>
      dependency.available ? [[dependencyKey(dependency), dependency.originalId] as const] : [],
    ),
  );

/** The same resource elsewhere in the file gets the same target, unless it has one. */
export function chooseTarget(
  preview: Preview,
  targets: ImportTargets,
  chosen: BundleDependency,
  targetId: string,
): ImportTargets {
  const same = openDependencies(preview).filter(
    ({ type, originalId }) => type === chosen.type && originalId === chosen.originalId,
  );
  const others = same.filter((dependency) => !targets.has(dependencyKey(dependency)));
  return new Map([
    ...targets,
    ...[chosen, ...others].map((each) => [dependencyKey(each), targetId] as const),
  ]);
}

/** Answers what has been created; an empty answer is a failure. */
export async function importOrchestrationBundle(
  transfer: (request: Extract<TransferRequest, { readonly operation: "IMPORT" }>) => Promise<TransferResult>,
  preview: Preview,
  targets: ImportTargets,
): Promise<TransferResult["created"]> {
  const bindings = openDependencies(preview).map((dependency) => {
    const { sourceId, nodeId, field } = dependency;
    return { sourceId, nodeId, field, targetId: targets.get(dependencyKey(dependency)) ?? "" };
  });
  const bundle = { ...preview.bundle };
  const { created } = await transfer({ operation: "IMPORT", bundle, bindings });
  if (!Array.isArray(created) || created.length === 0) throw new Error("ORCHESTRATION_TRANSFER_INVALID");
  return created;
}
