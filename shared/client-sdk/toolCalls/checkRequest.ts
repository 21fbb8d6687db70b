/**
 * An agent sends it before anybody is asked to allow what another request will do, with that one's `method` and
 * `params` as far as they are known: it is refused as that one would be, and tells nothing else.
 */
export const CHECK_REQUEST_METHOD = "corvane/session/check_request";
