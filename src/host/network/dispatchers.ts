import type { TLSSocket } from "node:tls";
import { Agent, buildConnector, interceptors, ProxyAgent, request, type Dispatcher } from "undici";
import type { CertificateVerifier } from "../../main/shell/loopbackCertificate.ts";

/** Lets the verifier accept a certificate that the usual verification refuses, before anything is sent. */
function verifyingConnector(verify: CertificateVerifier): buildConnector.connector {
  // A resumed session would present no certificate.
  const connect = buildConnector({ rejectUnauthorized: false, maxCachedSessions: 0 });
  return (options, callback) =>
    connect(options, (error, socket) => {
      if (error) return callback(error, null);
      const secure = socket as TLSSocket;
      if (options.protocol !== "https:" || secure.authorized) return callback(null, socket);
      const hostName = options.hostname.replace(/^\[|\]$/g, "");
      if (verify({ hostName, certificate: secure.getPeerCertificate().raw }) === "trust")
        return callback(null, socket);
      socket.destroy();
      callback(new Error(String(secure.authorizationError)), null);
    });
}

/** A connection pool of its own, through a proxy or direct. */
export function createDispatcher(proxy: string | undefined, verify?: CertificateVerifier): Dispatcher {
  // Many proxies allow tunnels only to the HTTPS port.
  if (proxy !== undefined) return new ProxyAgent({ uri: proxy, proxyTunnel: false });
  return new Agent(verify && { connect: verifyingConnector(verify) });
}

/** A response with one of these has no body. */
const EMPTY = [204, 205, 304];
const decompress = interceptors.decompress({ skipErrorResponses: false });

function streamOf(content: Dispatcher.ResponseData["body"]): ReadableStream<Uint8Array> {
  const chunks = content[Symbol.asyncIterator]() as AsyncIterator<Uint8Array>;
  return new ReadableStream(
    {
      async pull(controller) {
        const { done, value } = await chunks.next();
        if (done) controller.close();
        else controller.enqueue(value);
      },
      cancel: () => void content.destroy(),
    },
    { highWaterMark: 0 },
  );
}

/** What `sendBytes` takes. Everything else is left to `fetch`. */
export interface BytesRequest {
  readonly method: "POST";
  readonly redirect: "error";
  readonly headers?: RequestInit["headers"];
  readonly body: Uint8Array;
  readonly signal?: AbortSignal;
}

/**
 * `fetch` for a body that is there as bytes. `fetch` itself copies it twice and sends it as a stream, and a model
 * would wait for that with each turn of a long conversation.
 */
export async function sendBytes(
  url: URL,
  { method, headers, body, signal }: BytesRequest,
  { dispatch }: Pick<Dispatcher, "dispatch">,
): Promise<Response> {
  try {
    const answer = await request(url, {
      method,
      headers: { "user-agent": "node", ...Object.fromEntries(new Headers(headers)) },
      body,
      signal: signal ?? null,
      dispatcher: { dispatch: decompress(dispatch) } as Dispatcher,
    });
    const { statusCode: status, headers: received, body: content } = answer;
    if (status >= 300 && status < 400 && received["location"] !== undefined) {
      content.destroy();
      throw new Error("unexpected redirect");
    }
    const isEmpty = EMPTY.includes(status);
    if (isEmpty) content.resume();
    return new Response(isEmpty ? null : streamOf(content), {
      status,
      headers: received as Record<string, string>,
    });
  } catch (failure) {
    signal?.throwIfAborted();
    throw new TypeError("fetch failed", { cause: failure });
  }
}
