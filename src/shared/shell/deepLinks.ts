/**
 * The forms a deep link can take, told apart by `kind`; five kinds share the form that carries
 * just an `id`.
 */
export type DeepLink =
  | { readonly kind: "auth"; readonly code: string; readonly state: string }
  | { readonly kind: "invite"; readonly invitationCode: string }
  | { readonly kind: "work" | "file" | "chat" | "markdown" | "mcp"; readonly id: string }
  /** Only from the application's own windows. */
  | { readonly kind: "page"; readonly route: string };
