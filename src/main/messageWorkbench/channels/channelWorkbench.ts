/*
 * Builds one journal, one session tracker and one set of collaborators for all providers, and
 * gives each provider a thin facade over them. Messages enter through the facade, which adds the
 * provider and the owner's scope before passing them to the arrivals. Changes in the host's
 * sessions come back the other way and schedule the answers of the open messages they concern.
 */
import type {
  ChannelMessageWorkbench,
  ChannelTransport,
} from "@corvane/assistant-runtime/channels/contract.ts";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { ownerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { MessageSessions } from "../sessions.ts";
import { ChannelAnswers } from "./answering.ts";
import { ChannelArrivals } from "./arrival.ts";
import { CardQuestions } from "./cardQuestions.ts";
import { ChannelJournal } from "./journal.ts";
import type { ChannelWorkbenchSetup, FindTransport } from "./ports.ts";
import { ChannelStarts } from "./starting.ts";

/**
 * Answers what its owner writes from messaging services, in one conversation that the workbench shows too. All
 * channels share one queue, so that no answer can be taken for another's.
 */
export class ChannelWorkbench {
  readonly #setup: ChannelWorkbenchSetup;
  readonly #transports = new Map<AssistantChannelProvider, ChannelTransport>();
  readonly #answers: ChannelAnswers;
  readonly #arrivals: ChannelArrivals;

  constructor(setup: ChannelWorkbenchSetup) {
    this.#setup = setup;
    // Looks the transport up at each call, not at construction: it throws until `connect` has run
    // for that provider, and a later `connect` takes effect for turns that are already open.
    const findTransport: FindTransport = ({ provider }) => {
      const transport = this.#transports.get(provider);
      if (!transport) throw new Error("ASSISTANT_CHANNEL_STOPPED");
      return transport;
    };
    const sessions = new MessageSessions(setup.host);
    const journal = new ChannelJournal(setup);
    const cards = new CardQuestions(setup, journal);
    const answers = new ChannelAnswers(setup, journal, sessions, cards, findTransport);
    const starts = new ChannelStarts(setup, journal, sessions, cards, answers);
    this.#answers = answers;
    this.#arrivals = new ChannelArrivals(setup, journal, answers, starts, findTransport);
    // A message has a `place` only once its turn is about to begin, so those still waiting are
    // passed over here. Several open messages can share one session, and each is scheduled.
    setup.host.subscribeChanges(({ sessionId }) => {
      for (const [name, { turn }] of journal.open)
        if (turn.place?.sessionId === sessionId) answers.schedule(name);
    });
  }

  /**
   * Calling it twice for a provider gives two facades over the same state.
   */
  channel(provider: AssistantChannelProvider): ChannelMessageWorkbench {
    return {
      connect: (transport) => void this.#transports.set(provider, transport),
      start: (owner, message) => this.#arrivals.accept(provider, ownerScope(owner), message),
      keep: (owner, message) => this.#arrivals.keep(provider, ownerScope(owner), message),
      resume: (owner, returnedAt) => this.#arrivals.resume(provider, ownerScope(owner), returnedAt),
      passedOver: (failure) => this.#setup.report("ASSISTANT_CHANNEL_MESSAGE_PASSED_OVER", failure),
    };
  }

  dispose(): void {
    this.#answers.dispose();
  }
}
