/** The card and the window both announce a completed authorisation; under one id the later replaces the earlier. */
export const authorizationToastId = (connectionOrProviderId: string) =>
  `mcp-authorization-${connectionOrProviderId}`;
