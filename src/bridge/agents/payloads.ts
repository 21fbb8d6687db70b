/** Payloads that the bridge makes out of a page's record instead of passing it on as it is. */

type Input = Readonly<Record<string, unknown>>;

/** Fields sent as they are, and fields with what is sent when the page gives nothing. */
const agentMutationFields: readonly (readonly [key: string, fallback?: () => unknown])[] = [
  ["name"],
  ["provider"],
  ["model", () => ""],
  ["thinkingLevel", () => ""],
  ["runtimeId", () => ""],
  ["organizationId", () => ""],
  ["categoryId", () => ""],
  ["workerKind", () => ""],
  ["roleTitle", () => ""],
  ["responsibilities", () => null],
  ["supervisorWorkerId", () => ""],
  ["clearSupervisor", () => false],
  ["delegationPolicy", () => ""],
  ["directReportWorkerIds", () => null],
  ["description"],
  ["instructions"],
  ["visibility"],
  ["permissionGrants", () => null],
  ["concurrencyLimit"],
  ["environmentReferences", () => null],
  ["parameters", () => null],
  ["toolServerReferences", () => []],
  ["avatar", () => null],
  ["clearAvatar", () => false],
];

/** An agent's edit with all of its keys, which the host counts. */
export function agentMutationPayload(input: Input): Record<string, unknown> {
  return Object.fromEntries(
    agentMutationFields.map(([key, fallback]) => [key, fallback ? (input[key] ?? fallback()) : input[key]]),
  );
}

export function agentCategoryPayload(input: Input): Record<string, unknown> {
  const { name, parentId, visibility, memberViewerIds, workerViewerIds } = input;
  return { name, parentId: parentId ?? "", visibility, memberViewerIds, workerViewerIds };
}
