/** One message of a question to the model. */
export interface BriefMessage {
  readonly role: "system" | "user";
  readonly content: string;
}

export interface BriefModelCall {
  /** Which step asks, and for which card, once there is one. */
  readonly stage: string;
  readonly cardId?: string | undefined;
}

/** Asks the workspace's model and returns the provider's chat completion. */
export type BriefModel = (messages: readonly BriefMessage[], call: BriefModelCall) => Promise<unknown>;

export const system = (content: string): BriefMessage => ({ role: "system", content });

/** Material travels as compact JSON, so that no text of it can pass for an instruction. */
export const payload = (value: object): BriefMessage => ({ role: "user", content: JSON.stringify(value) });
