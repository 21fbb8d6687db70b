/** An agent in the background sends it before it uses a connector with its requester's own key. */
export const OWN_LOGINS_METHOD = "corvane/session/use_own_logins";

export const OWN_LOGINS_DENIED =
  "The user doesn't let this run use what only their own logins and keys open. Go on without it, and say so.";
