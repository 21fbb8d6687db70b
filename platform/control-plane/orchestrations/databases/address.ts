/*
 * Takes a database address apart into the fields that the drivers need, and answers one it can't
 * read with a 422. The scheme decides the engine and the default port, the platform's URL class
 * does the splitting, and the various spellings of the TLS options are brought down to the modes
 * of DatabaseAddress.
 */
import { ApiError } from "../../module.ts";

export interface DatabaseAddress {
  readonly engine: "postgresql" | "mysql";
  readonly host: string;
  readonly port: number;
  readonly database: string;
  readonly user: string;
  readonly password: string;
  /** "prefer" also talks to a server without TLS. */
  readonly tls: "off" | "prefer" | "require" | "verify";
}

const engines = {
  postgresql: { engine: "postgresql", port: 5432 },
  postgres: { engine: "postgresql", port: 5432 },
  mysql: { engine: "mysql", port: 3306 },
  mariadb: { engine: "mysql", port: 3306 },
} as const;

export const DATABASE_ADDRESS_INVALID = "ORCHESTRATION_DATABASE_ADDRESS_INVALID";

/**
 * A value that isn't listed, or no value, becomes "prefer".
 */
const tlsModes = new Map<string, DatabaseAddress["tls"]>([
  ["disable", "off"],
  ["disabled", "off"],
  ["false", "off"],
  ["require", "require"],
  ["required", "require"],
  ["true", "require"],
  ["verify-ca", "verify"],
  ["verify-full", "verify"],
  ["verify_ca", "verify"],
  ["verify_identity", "verify"],
]);

/** Database names stand in addresses as they were typed. */
function decoded(text: string): string {
  // A stray percent sign, as in "50%", makes the decoding throw; the text is then taken literally.
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Reads an address as JDBC writes it, or without the "jdbc:" in front. */
export function parseDatabaseAddress(uri: string): DatabaseAddress {
  const address = uri.trim().replace(/^jdbc:/i, "");
  // "jdbc:oracle:thin:…" gives "oracle", which is named as unsupported. "db.example" has no
  // scheme, so the address as a whole counts as invalid.
  const scheme = (/^([a-z][a-z0-9]*):/i.exec(address)?.[1] ?? "").toLowerCase();
  if (!Object.hasOwn(engines, scheme))
    throw scheme === ""
      ? new ApiError(422, DATABASE_ADDRESS_INVALID)
      : new ApiError(422, "ORCHESTRATION_DATABASE_UNSUPPORTED", { engine: scheme });
  const { engine, port } = engines[scheme as keyof typeof engines];
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url?.hostname) throw new ApiError(422, DATABASE_ADDRESS_INVALID);
  const options = url.searchParams;
  const tls = options.get("sslmode") ?? options.get("sslMode") ?? options.get("ssl") ?? options.get("useSSL");
  // A user or password among the options wins over one in front of the host. searchParams has
  // decoded the options already, so only the other parts go through decoded(). An IPv6 host loses
  // its brackets: "[::1]" becomes "::1".
  return {
    engine,
    host: url.hostname.replace(/^\[(.*)\]$/, "$1"),
    port: Number(url.port || port),
    database: decoded(url.pathname.slice(1)),
    user: options.get("user") ?? decoded(url.username),
    password: options.get("password") ?? decoded(url.password),
    tls: tlsModes.get(tls?.toLowerCase() ?? "") ?? "prefer",
  };
}
