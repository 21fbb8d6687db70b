/**
 * An agent sends it before it uses a connector with its user's own key, and says whether they have just allowed the
 * call itself. Where others read what comes of it, they are asked otherwise.
 */
export const OWN_LOGINS_METHOD = "corvane/session/use_own_logins";

export const OWN_LOGINS_DENIED =
  "The user doesn't let this run use what only their own logins and keys open. Go on without it, and say so.";
