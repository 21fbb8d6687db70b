import { workbenchTranscriptMessages } from "@corvane/localization/messages/workbenchTranscript.ts";
import { expect, test } from "vitest";
import { redactShareText } from "../sharing/redaction.ts";
import {
  appendOutput,
  CLIENT_TOKEN_PREFIX,
  containsAccessKey,
  containsCredentialLikeText,
  containsKnownSecret,
  createRedactor,
  logRedaction,
  memoryRedaction,
  normalizeOutput,
  OutputMessage,
  redactKnownForms,
  redactSecrets,
  REFRESH_TOKEN_PREFIX,
  shownRedaction,
  transcriptRedaction,
} from "./redaction.ts";
import { secretMasks } from "./secretMasks.ts";

const own = `${REFRESH_TOKEN_PREFIX}abcdefghij-klmnop_qrstuvw`;

/** What a conversation has kept of a message after each of its pieces, and in the end. */
function* growing(text: string, size: number): Generator<string, string> {
  const message = new OutputMessage();
  let kept = "";
  for (let at = 0; at < text.length; at += size)
    yield (kept = appendOutput(kept, message.push(text.slice(at, at + size))));
  return appendOutput(kept, message.flush());
}

function inPieces(text: string, size: number, check?: (kept: string) => void): string {
  const states = growing(text, size);
  for (;;) {
    const { done, value } = states.next();
    check?.(value);
    if (done) return value;
  }
}

/** A text, and what becomes of it in a conversation and in a log. */
const cases: readonly (readonly [text: string, transcript: string, log: string])[] = [
  [
    "Authorization: Bearer k9Qx2mZ7.c-1 on",
    "Authorization: [已脱敏] [已脱敏] on",
    "Authorization: [REDACTED] on",
  ],
  ["Authorization: Basic dXNlcjpwYXNz", "Authorization: [已脱敏] [已脱敏]", "Authorization: [REDACTED]"],
  ["sent bearer   k9Qx2mZ7== on", "sent Bearer [已脱敏] on", "sent [REDACTED] on"],
  [
    "?a=1&access_token=k9Qx2mZ7&b=2 on",
    "?a=1&access_token=[已脱敏]&b=2 on",
    "?a=1&access_token=[REDACTED] on",
  ],
  ["clientSecret : k9Qx2mZ7; b", "clientSecret : [已脱敏] b", "clientSecret=[REDACTED]; b"],
  ["API-KEY=k9Qx2mZ7, b", "API-KEY=[已脱敏] b", "API-KEY=[REDACTED], b"],
  ["Incorrect API key: k9Qx2mZ7 on", "Incorrect API key: [已脱敏] on", "Incorrect API key=[REDACTED] on"],
  ['{"token":"k9Qx2mZ7 b\\"c","n":1}', '{"token":"[已脱敏]","n":1}', '{"token":"[REDACTED]","n":1}'],
  [
    '{\\"apiKey\\":\\"k9Qx2mZ7 b\\",\\"n\\":1}',
    '{\\"apiKey\\":\\"[已脱敏]\\",\\"n\\":1}',
    '{\\"apiKey\\":\\"[REDACTED]\\",\\"n\\":1}',
  ],
  ["**Password:** `k9Qx2mZ7 b` on", "**Password:** `[已脱敏]` on", "**Password=[REDACTED] on"],
  [
    "打开https://x/?token=k9Qx2mZ7，然后登录",
    "打开https://x/?token=[已脱敏]，然后登录",
    "打开https://x/?token=[REDACTED]，然后登录",
  ],
  [
    `got ${own}, ${CLIENT_TOKEN_PREFIX}short`,
    `got [已脱敏], ${CLIENT_TOKEN_PREFIX}short`,
    `got [REDACTED], ${CLIENT_TOKEN_PREFIX}short`,
  ],
  [
    '{"url":"https://x/?token=k9Qx2mZ7","n":1}',
    '{"url":"https://x/?token=[已脱敏]","n":1}',
    '{"url":"https://x/?token=[REDACTED]","n":1}',
  ],
  [
    "[![CI](https://x/a.svg?token=k9Qx2mZ7)](https://x/ci) on",
    "[![CI](https://x/a.svg?token=[已脱敏])](https://x/ci) on",
    "[![CI](https://x/a.svg?token=[REDACTED])](https://x/ci) on",
  ],
  ["password=k9Qx2mZ7).b\"c>d'e on", "password=[已脱敏] on", "password=[REDACTED] on"],
  ['password=")k9Qx2mZ7,b" on', 'password="[已脱敏]" on', "password=[REDACTED] on"],
  // A part was masked before the rest came.
  ["Bearer [已脱敏]cdef on", "Bearer [已脱敏] on", "[REDACTED] on"],
  ["got [已脱敏]uv-wx, on", "got [已脱敏], on", "got [REDACTED], on"],
];

const harmless = [
  "2 tokens: 5; the secretary: Jo; a password; token=",
  'if (token === other) log("token: " + 1)',
  '{"password":null,"secret":{"a":1}}',
  "打开密码设置，然后重启。",
];

test("secrets are masked, and masking again changes nothing", () => {
  for (const [text, transcript, log] of cases) {
    expect(redactSecrets(text, transcriptRedaction)).toBe(transcript);
    expect(redactSecrets(transcript, transcriptRedaction)).toBe(transcript);
    expect(redactSecrets(text)).toBe(log);
    expect(redactSecrets(log)).toBe(log);
  }
});

/** What agents write and copy: code, settings and prose about secrets. */
const code = [
  "login(password: string, email)",
  'fields = [{ name: "password", value: form.password }, { key: "token", value: "${token}" }]',
  "const token = parse(x);",
  "const secret = process.env.SECRET ?? this.#secret;",
  "render(token={token}, secret=!x, password=user_password)",
  "connect(host, pwd=pwd)",
  "  password: string\n  token: Option<String>\n  api_key: &str,",
  "max_token=4096, token: 12",
  'password="" token="${TOKEN}" secret="{{ secret }}" api_key="<your key>" token="$TOKEN" token="%TOKEN%"',
  "headers: { Authorization: `Bearer ${token}` }",
  "Authorization: Bearer token, as the bearer of news",
  "if not api_key:\n    # ask the user\n    raise\nif x and not self.token:\n    continue\n",
  "password:\n  # ask the user\n",
];
const secrets = [
  "Password: letmein\n",
  "密码：letmein，然后",
  "password=letmein!7",
  "token = k9Qx2mZ7",
  'secret: "letmein k9Qx2mZ7"',
  // As people make them up.
  '{"password": "Fluffy2019!"}',
  "password: Monkey77\n",
  // They begin like code, but stand where nobody writes any.
  "DB_PASSWORD=!letmein1\nA=1",
  "https://x/?access_token=letmein.v2k9Q&b=1",
  "mysql --password=+letmein1 db",
  "Uid=ann;Pwd=!letmein1;",
  "Password: !letmein1",
  "密码：/letmein1",
];

test.each(code)("code stays as it is written: %s", (text) => {
  expect([
    redactSecrets(text, transcriptRedaction),
    redactShareText(text),
    containsCredentialLikeText(text),
  ]).toEqual([text, text, false]);
  for (let size = 1; size <= text.length; size += 1) expect(inPieces(text, size)).toBe(text);
});

test("what is remembered holds nothing that follows a secret's name", () => {
  const text = "The password: letmein works for Ann, who has basic knowledge of SQL";
  expect(containsCredentialLikeText(text)).toBe(false);
  expect(redactSecrets(text, memoryRedaction)).toBe(text.replace("letmein", "[已脱敏]"));
});

test.each(secrets)("%j holds a secret", (text) => {
  expect(containsCredentialLikeText(text)).toBe(true);
  const masked = redactSecrets(text, transcriptRedaction);
  expect(masked).not.toMatch(/letmein|k9Q|Fluffy|Monkey/);
  expect(containsCredentialLikeText(masked)).toBe(false);
  for (let size = 1; size <= text.length; size += 1) expect(inPieces(text, size)).toBe(masked);
});

test("what only looks like a secret stays", () => {
  for (const text of harmless) expect(redactSecrets(text, transcriptRedaction)).toBe(text);
  const text = "basic training, Basic JavaScript, ";
  expect(redactSecrets(`${text}Basic dXNlcjpwYXNz.`, transcriptRedaction)).toBe(`${text}Basic [已脱敏]`);
});

test("however a text is cut, the same comes out", () => {
  const text = [...cases.map(([each]) => each), ...harmless].join("\n");
  const whole = redactSecrets(text);
  const redactor = createRedactor(logRedaction);
  for (let size = 1; size < 40; size += 1) {
    let output = "";
    for (let at = 0; at < text.length; at += size) {
      output += redactor.push(text.slice(at, at + size));
      expect(whole.startsWith(output)).toBe(true);
    }
    expect(output + redactor.flush()).toBe(whole);
    expect(inPieces(text, size)).toBe(redactSecrets(text, transcriptRedaction));
  }
});

test("only what follows a secret's name waits, until it has ended", () => {
  const pieces = [
    ["The Mac", "The Mac"],
    [" has no pass", " has no pass"],
    ["word. [", "word. ["],
    ["x](y) --no-v", "x](y) --no-v"],
    ["erify\ntoken", "erify\ntoken"],
    [" = ", " ="],
    ["par", " "],
    ["se(x)", ""],
    [";\nabc", "parse(x);\nabc"],
    ["\npassword=k9Q", "\npassword="],
    ["x2mZ7", ""],
    [" on", "[已脱敏] on"],
    [" --token ab", " --token "],
  ] as const;
  const message = new OutputMessage();
  for (const [piece, shown] of pieces) expect(message.push(piece)).toBe(shown);
  expect(message.flush()).toBe("ab");
});

test("keys of well-known forms are masked without a name", () => {
  const key = `-----BEGIN PRIVATE KEY-----\n${"aB3c".repeat(16)}\nabc\n-----END PRIVATE KEY-----`;
  const text = `${key} eyJhbGciOi.eyJzdWIi.c2ln sk-0123456789abcdefgh ask-0123456789abcdefgh eyJ.a`;
  expect(redactKnownForms(text, shownRedaction)).toBe(
    "[已脱敏] [已脱敏] [已脱敏] ask-0123456789abcdefgh eyJ.a",
  );
});

const HIDDEN = "k9Qx2mZ7";
const webToken = [{ alg: "HS256" }, { sub: HIDDEN }, { signature: HIDDEN }]
  .map((part) => btoa(JSON.stringify(part)).replaceAll("=", ""))
  .join(".");

const known = [
  [`postgres://ann:${HIDDEN}!@db/app`, "postgres://ann:*@db/app"],
  [`DB_PASS=${HIDDEN}`, "DB_PASS=*"],
  [`口令：${HIDDEN}，然后`, "口令：*，然后"],
  [`mysql --password ${HIDDEN} app`, "mysql --password * app"],
  [`mysql --db-password '${HIDDEN} 2' app`, "mysql --db-password '*' app"],
  [`https://x/?pwd=${HIDDEN}&b=2`, "https://x/?pwd=*&b=2"],
  [`Uid=ann;Pwd=${HIDDEN}`, "Uid=ann;Pwd=*"],
  [`{"pwd":"${HIDDEN} 2"}`, '{"pwd":"*"}'],
  [`curl -u admin:${HIDDEN} x`, "curl -u admin:* x"],
  [`curl -d 'a;b' \\\n  --user "admin:${HIDDEN} 2" x`, `curl -d 'a;b' \\\n  --user "admin:*" x`],
  [`{"command":"curl -H \\"A: b\\" -su admin:${HIDDEN}"}`, '{"command":"curl -H \\"A: b\\" -su admin:*"}'],
  [`curl -H 'Cookie: a=${HIDDEN}; b=${HIDDEN}' x`, "curl -H 'Cookie: *' x"],
  [`{"name":"DB_PASSWORD","value":"${HIDDEN} 2"}`, '{"name":"DB_PASSWORD","value":"*"}'],
  [`- name: DB_PASSWORD\n  value: ${HIDDEN}`, "- name: DB_PASSWORD\n  value: *"],
  [
    `-----BEGIN PGP PRIVATE KEY BLOCK-----\nVersion: 2\n\n${HIDDEN.repeat(8)}\n${HIDDEN}\n=ab\n-----END PGP PRIVATE KEY BLOCK-----`,
    "*",
  ],
  [`glpat-${"a1".repeat(10)}`, "*"],
  [`npm_${"a1".repeat(18)}`, "*"],
  [webToken, "*"],
] as const;

test.each(known)("logs, shares and conversations keep nothing secret of %j", (text, expected) => {
  const masked = (mask: string) => `use ${expected.replaceAll("*", mask)}`;
  const given = `use ${text}`;
  expect(redactSecrets(given)).toBe(masked(logRedaction.mask));
  expect(redactShareText(given)).toBe(masked("[…]"));
  for (let size = 1; size <= given.length; size += 1) {
    const kept = inPieces(given, size, (kept) => {
      // What a conversation's log has taken in stays there.
      expect(kept).not.toContain(HIDDEN);
      expect(kept).not.toContain(webToken.slice(0, 30));
    });
    expect(kept).toBe(masked(transcriptRedaction.mask));
  }
});

test.each([
  "PWD=/home/ann",
  "PWD=C:\\Users\\ann",
  "sh: pwd: not found",
  "docker run -u 1000:1000 curl",
  "curl x && docker run -u 1000:1000 y",
  "curl -u $USER:$PASSWORD x",
  "http://localhost:8080/cat@2x.png",
  "Use --password to set it; --token $TOKEN",
  "- token is missing",
  "打开密码：设置",
  "2 tests pass: 5",
  "npm_config_registry_of_this_company=1",
])("%s has no secret", (text) => {
  expect([redactSecrets(text), normalizeOutput(text)]).toEqual([text, text]);
});

test("a program's output loses what was meant for a terminal, and nothing else", () => {
  const esc = "\u001b";
  const cases: readonly (readonly [string, string])[] = [
    [`${esc}[1;31mred${esc}[0m\t${esc}[K\r\n`, `red\t${esc}[K\r\n`],
    [`${esc}]0;title\u0007one ${esc}]8;;https://x${esc}\\link${esc}]8;;${esc}\\ two`, "one link two"],
    [`before${esc}]0;no end\nafter`, "before"],
    ["pass\u0000word=k9Qx2mZ7 on", "password=[已脱敏] on"],
  ];
  for (const [text, expected] of cases) expect(normalizeOutput(text)).toBe(expected);
});

test("however a text grows, conversations never keep a part of a secret", () => {
  const secrets = [
    own,
    "Bearer Zq7Zq7Zq",
    "Basic dXNlcjpwYXNzd29yZA==",
    '{"apiKey": "Zq7 Zq7Zq7Zq"}',
    "password=Zq7Zq7Zq",
  ];
  const text = `see ${secrets.join(" and ")} end`;
  const whole = normalizeOutput(text);
  for (let size = 1; size < 30; size += 1) {
    const kept = inPieces(text, size, (kept) => {
      expect(kept).not.toMatch(/abcd|Zq7|dXNlcjpw/);
    });
    expect(kept).toBe(whole);
  }
});

test.each([
  `sk-${"a1".repeat(24)}`,
  `ghp_${"B2".repeat(18)}`,
  `glpat-${"a1".repeat(10)}`,
  `npm_${"a1".repeat(18)}`,
  "eyJhbGciOiJub25lIn0.eyJzdWIiOiIxIn0.c2lnbmF0dXJl",
  `-----BEGIN RSA PRIVATE KEY-----\n${`${"aB3c".repeat(16)}\n`.repeat(3)}-----END RSA PRIVATE KEY-----`,
])("a conversation does not keep the bare secret %#, however it is cut", (secret) => {
  const text = `use ${secret} for it`;
  for (const size of [1, 7, text.length]) {
    const kept = inPieces(text, size, (kept) => {
      expect(kept).not.toContain("aB3c");
      expect(kept).not.toMatch(/a1a1|B2B2/);
    });
    expect(kept).toBe("use [已脱敏] for it");
  }
});

const keyLines = ["BEGIN", "Zk3vQ9".repeat(10), "b7Xw2R".repeat(10), "pT4=", "END"].map((line) =>
  /^[A-Z]+$/.test(line) ? `-----${line} PRIVATE KEY-----` : line,
);

test.each([
  ["indented", keyLines.map((line) => `    ${line}`)],
  ["numbered", keyLines.map((line, index) => `certs/key.pem:${index + 1}:${line}`)],
  ["joined by a program", keyLines.map((line) => `  "${line}\\n" +`)],
  ["in a comment", keyLines.map((line) => `// ${line}`)],
  ["in JSON", [JSON.stringify({ key: keyLines.join("\n") })]],
  ["cut", keyLines.slice(0, 3)],
])("a private key that is %s is hidden, and what follows it is not", (_, lines) => {
  const text = `It is:\n${lines.join("\n")}\nThe end`;
  for (const masked of [
    redactSecrets(text, transcriptRedaction),
    redactShareText(text),
    inPieces(text, 9),
    inPieces(text, 200),
  ]) {
    expect(masked).not.toMatch(/Zk3v|b7Xw/);
    expect(masked).toMatch(/^It is:\n[^]*\nThe end$/);
  }
});

/** Where masked texts end up: in requests, in messages that refer to them, and on one line. */
const places: readonly ((text: string) => string)[] = [
  (text) => text,
  (text) => JSON.stringify({ said: text, by: "Ann" }),
  (text) => JSON.stringify({ body: JSON.stringify([text, "next"]) }),
  (text) => `${text.replace(/^/gm, "> ")}\n\nWhat is this?`,
  (text) => `“${text.replace(/\s+/g, " ")}”, she said (twice).`,
];

test.each(secretMasks)("a text with %s in its secrets' place holds none, wherever it is put", (mask) => {
  const texts = [...cases, ...known].map(([text]) => text).concat(secrets);
  for (const base of [transcriptRedaction, shownRedaction, memoryRedaction, logRedaction]) {
    const style = { ...base, mask };
    for (const text of texts) {
      const masked = redactSecrets(`${text}\nnext: ann@x.org`, style);
      // As guardrails read it.
      expect(containsCredentialLikeText(masked.normalize("NFKC"))).toBe(false);
      for (const put of places) {
        const message = put(masked);
        expect([message, containsCredentialLikeText(message)]).toEqual([message, false]);
        expect([message, containsCredentialLikeText(message, memoryRedaction)]).toEqual([message, false]);
        expect(redactSecrets(message, style)).toBe(message);
      }
    }
  }
});

test("secrets are found in JSON, also in JSON within JSON", () => {
  for (const text of [...known.map(([each]) => each), ...secrets])
    for (const put of places.slice(1, 3))
      expect([text, containsCredentialLikeText(put(`${text}\nnext`))]).toEqual([text, true]);
});

test("what conversations show for a mask is one, too", () => {
  expect(secretMasks).toEqual(
    expect.arrayContaining([...workbenchTranscriptMessages["desktop.workbench.transcript.masked"]]),
  );
});

const invitations = [
  "Join: https://us02web.zoom.us/j/81234567890?pwd=Q1dLbU5PV2hRZz09#success",
  "[Join](https://acme.zoom.us/w/84321098765?tk=Xy12AbCdEf34GhIj.DQUAAAAT&pwd=aB3xY9LmQ2pRtV7wZ1.1), then wait",
  "链接: https://pan.baidu.com/s/1AbCdEfGhIjKlMnOpQrStUv?pwd=ab12 提取码: ab12",
  "会议号：812 345 678，会议密码：448812",
  "会议号：812 3456 7890\n密码：448812",
  "访客请用 Wi-Fi密码：welcome2026，谢谢",
  "Wi-Fi名称：Acme-Guest\n密码：welcome2026",
];

test.each(invitations)("an invitation keeps its password, however it is cut: %s", (text) => {
  for (let size = 1; size <= text.length; size += 1) expect(inPieces(text, size)).toBe(text);
  expect([redactSecrets(text, transcriptRedaction), containsCredentialLikeText(text)]).toEqual([text, false]);
  expect(containsKnownSecret(JSON.stringify({ text }))).toBe(false);
  // Others than those who are invited may read these.
  expect(redactSecrets(text)).not.toBe(text);
  expect(redactShareText(text)).not.toBe(text);
});

test("a link without its password is still a link", () => {
  expect(redactShareText("[Join](https://zoom.us/j/81234567890?pwd=Q1dLbU5PV2hR), then wait")).toBe(
    "[Join](https://zoom.us/j/81234567890?pwd=[…]), then wait",
  );
});

test.each([
  "https://x.example.com/login/2?pwd=k9Qx2mZ7",
  "https://x.example.com/s/login?user=ann&pwd=k9Qx2mZ7",
  "https://x.example.com/my/login?pwd=k9Qx2mZ7",
  "https://x.example.com/s/admin/panel?pwd=k9Qx2mZ7",
  "无线网络账号：ann@example.com，密码：k9Qx2mZ7",
  "用户ID：81234567\n密码：k9Qx2mZ7",
  "无线路由器：192.168.1.1，密码：k9Qx2mZ7",
])("the password of a login is hidden: %s", (text) => {
  for (const size of [1, 7, text.length]) expect(inPieces(text, size)).not.toContain("k9Q");
});

test.each([
  ["Join: https://us02web.zoom.us/j/81234567890?pwd=Q1dLbU5PV2hRZz09", false],
  ["会议号：812 345 678，会议密码：448812", false],
  ["Set DATABASE_URL=postgres://user:password@localhost:5432/sales", false],
  ["postgres://$USER:$PASSWORD@db/sales, postgres://postgres:postgres@db/sales", false],
  ["mongodb+srv://sales:Acme123@db.acme.com/sales", true],
  ["psql postgres://ann:hunter22x@db.example.com/sales", true],
  ["curl -u ann:hunter22x https://api.example.com", true],
])("an employee may pass on “%s”, unless it is an access key: %j", (text, isKey) => {
  expect(containsAccessKey(text)).toBe(isKey);
});
