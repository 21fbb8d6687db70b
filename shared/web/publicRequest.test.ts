import { expect, test, vi } from "vitest";
import { serve } from "../../src/host/testing/httpServer.ts";
import { requirePublicAddress } from "./publicAddress.ts";
import { requestPublic } from "./publicRequest.ts";

const { signal } = new AbortController();
const denied = { code: "WEB_ADDRESS_DENIED" };
const read = (url: string, addressRules?: Parameters<typeof requestPublic>[2]) =>
  requestPublic({ url: new URL(url), headers: {}, maxBytes: 4 }, signal, addressRules);

test.each([
  "http://localhost/",
  "http://127.1/",
  "http://2130706433/",
  "http://0.0.0.0/",
  "http://10.1.2.3/",
  "http://169.254.169.254/",
  "http://192.168.0.1/",
  "http://[::1]/",
  "http://[::ffff:127.0.0.1]/",
  "http://[fd00::1]/",
  "http://[64:ff9b::a00:1]/",
  "file:///etc/passwd",
  "https://user:secret@8.8.8.8/",
])("%s is refused", async (url) => {
  await expect(read(url)).rejects.toMatchObject(denied);
});

test("one private address among a host's refuses it", async () => {
  await requirePublicAddress(new URL("https://8.8.8.8/"));
  await requirePublicAddress(new URL("https://[2606:4700::1111]/"));
  const resolve = async () => ["8.8.8.8", "10.0.0.1"].map((address) => ({ address, family: 4 }));
  await expect(read("http://example.com/", { resolve })).rejects.toMatchObject(denied);
});

test("redirects are followed, but not into the local network, and no more is read than asked for", async () => {
  const origin = await serve(({ url }, response) => {
    if (url === "/four" || url === "/more") response.end(url === "/four" ? "four" : "and more");
    else response.writeHead(302, { location: url === "/old" ? "/more" : "http://169.254.169.254/" }).end();
  });
  const isException = (url: URL) => url.origin === origin;
  expect(await read(`${origin}/four`, { isException })).toMatchObject({ isCut: false });
  const response = await read(`${origin}/old`, { isException });
  expect(response).toMatchObject({ url: new URL("/more", origin), isCut: true });
  expect(response.body.toString()).toBe("and ");
  await expect(read(`${origin}/trap`, { isException })).rejects.toMatchObject(denied);
});

test("a proxy resolves public names that this computer can't, and no local ones", async () => {
  const proxy = await serve(({ url }, response) => {
    if (url === "http://a.example/away") response.writeHead(302, { location: "http://b.example/" }).end();
    else response.end(url === "http://a.example/" ? "yes" : "no");
  });
  vi.stubEnv("http_proxy", proxy);
  vi.stubEnv("no_proxy", "direct.example");
  const resolve = async () => [];
  expect((await read("http://a.example/", { resolve })).body.toString()).toBe("yes");
  for (const host of ["intranet", "printer.local", "direct.example"])
    await expect(read(`http://${host}/`, { resolve })).rejects.toMatchObject({ code: "WEB_UNREACHABLE" });
  const isAllowed = ({ hostname }: URL) => hostname === "a.example";
  await expect(read("http://a.example/away", { resolve, isAllowed })).rejects.toMatchObject(denied);
  vi.unstubAllEnvs();
});
