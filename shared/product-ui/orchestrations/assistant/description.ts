/** What somebody wants a new orchestration to do, until its editor has opened. */
const descriptions = new Map<string, string>();

export const describeOrchestration = (orchestrationId: string, prompt: string): void =>
  void descriptions.set(orchestrationId, prompt);

export function takeDescription(orchestrationId: string): string | undefined {
  const prompt = descriptions.get(orchestrationId);
  descriptions.delete(orchestrationId);
  return prompt;
}
