/**
 * The browser loads nothing from unregistered schemes. Inside the shell, and nowhere else,
 * `scheme://host/path` is therefore mapped to the transport's server, with one origin per host:
 * `http://host.0.secret.scheme.scheme.localhost/path`. Used on both sides: no Node, no DOM.
 */
export interface SchemeNames {
  readonly schemes: readonly string[];
  /** Known only to the host and one page, so other local programs cannot make requests. */
  readonly secret: string;
}

export const SCHEME_DOMAIN = "scheme.localhost";

/** The browser opens six connections to a host; media keep theirs, and lists have many pictures. */
const SPREAD = 32;

export class SchemeAddresses {
  readonly #schemes: readonly string[];
  readonly #outer: RegExp;
  readonly #inner: RegExp;
  readonly #secret: string;

  constructor({ schemes, secret }: SchemeNames) {
    const names = schemes.join("|") || "(?!)";
    this.#schemes = schemes;
    this.#secret = secret;
    this.#outer = new RegExp(`^(${names})://([\\w-]+(?:\\.[\\w-]+)*)(?=[/?#]|$)`, "i");
    // Matches any secret: only the transport's server validates it.
    this.#inner = new RegExp(
      `^http://([\\w.-]+)\\.\\d+\\.[0-9a-f]{32}\\.(${names})\\.${SCHEME_DOMAIN}(?=/|$)`,
    );
  }

  /** Any other address stays as it is. `spread`: each address on one of many origins. */
  toLoopback(url: string, spread = false): string {
    let place = 0;
    if (spread) for (let at = 0; at < url.length; at += 1) place = (place * 31 + url.charCodeAt(at)) % SPREAD;
    return url.replace(
      this.#outer,
      (_, scheme: string, host: string) =>
        `http://${host}.${place}.${this.#secret}.${scheme.toLowerCase()}.${SCHEME_DOMAIN}`,
    );
  }

  fromLoopback(url: string): string {
    return url.replace(this.#inner, "$2://$1");
  }

  /** Lets a page load from where its own policy names a scheme. */
  widenPolicy(policy: string): string {
    return this.#schemes.reduce((text, scheme) => {
      const served = `http://*.${scheme}.${SCHEME_DOMAIN}`;
      return text.replace(new RegExp(`\\b${scheme}:(?!/)`, "g"), `$& ${served}`);
    }, policy);
  }
}
