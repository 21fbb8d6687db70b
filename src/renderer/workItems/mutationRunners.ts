/** A refresh that fails after a successful write must not report the write as failed. */

/** Does not wait for the refresh. */
export async function runDesktopCollaborationMutation<Result>(
  mutate: () => Promise<Result>,
  refresh: () => unknown,
  onRefreshFailure: (failure: unknown) => void,
): Promise<Result> {
  const result = await mutate();
  void Promise.resolve().then(refresh).catch(onRefreshFailure);
  return result;
}

export async function runDesktopExecutionDecision(
  decide: () => Promise<unknown>,
  refresh: (() => unknown) | undefined,
  onRefreshFailure: (failure: unknown) => void,
): Promise<void> {
  await decide();
  try {
    await refresh?.();
  } catch (failure) {
    onRefreshFailure(failure);
  }
}
