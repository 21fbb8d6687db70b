/** The link with which web pages bring an installed desktop client to the front. */
export function desktopOpenUrl(variant: "production" | "development"): string {
  return variant === "development" ? "corvane-dev://open" : "corvane://open";
}
