/*
 * Plays a person's browser for one sign-in. Both methods share one map of cookies, which visit
 * sends along and updates from each answer, so what open collects is sent again when cookieHeader
 * visits the home page.
 */
import type { OstrelAuthorizationBrowser } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";

/** Signs in as a person would: chooses who they are, allows access and lets the home page open. */
export function browserOf(employeeId: string): OstrelAuthorizationBrowser {
  const cookies = new Map<string, string>();
  async function visit(url: URL | string, form?: Readonly<Record<string, string>>): Promise<Response> {
    const cookie = [...cookies].map((pair) => pair.join("=")).join("; ");
    // Redirects aren't followed, because only the first answer shows its own Set-Cookie headers
    // and the location that open fetches by itself.
    const response = await fetch(url, {
      redirect: "manual",
      headers: { cookie },
      ...(form && { method: "POST", body: new URLSearchParams(form) }),
    });
    for (const set of response.headers.getSetCookie()) {
      const [, name = "", value = ""] = /^([^=]+)=([^;]*)/.exec(set) ?? [];
      cookies.set(name, value);
    }
    return response;
  }
  return {
    async open(url) {
      const { origin, searchParams } = new URL(url);
      await visit(`${origin}/login`, { employee: employeeId, next: "/" });
      const answer = { ...Object.fromEntries(searchParams), answer: "allow" };
      const response = await visit(`${origin}/oauth/authorize`, answer);
      await fetch(response.headers.get("location") ?? "");
    },
    async cookieHeader(origin) {
      await visit(`${origin}/`);
      return `TIRVEXID=${cookies.get("TIRVEXID")}`;
    },
  };
}
