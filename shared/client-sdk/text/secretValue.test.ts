import { expect, test } from "vitest";
import { redactShareText } from "../sharing/redaction.ts";
import { sanitizeToolOutput } from "../toolCalls/results.ts";
import {
  appendOutput,
  containsCredentialLikeText,
  normalizeOutput,
  OutputMessage,
  redactSecrets,
  transcriptRedaction,
} from "./redaction.ts";

/** What programs have about logins, in which nothing is secret. */
const usual = {
  python: `
headers = {"Authorization": f"Bearer {token}"}
headers = {'Authorization': 'Bearer ' + token}
headers["Authorization"] = "Bearer %s" % access_token
auth = HTTPBasicAuth(username, password)
password = os.environ["DB_PASSWORD"]
token = os.getenv("API_TOKEN", "")
conn = psycopg2.connect(host="db", user="postgres", password="postgres")
private_key = base64.b64decode(settings.private_key)
if password != "password123": raise ValueError("wrong password: try again")
PEM = "-----BEGIN PRIVATE KEY-----"`,
  typescript: `
const token = process.env.GITHUB_TOKEN;
axios.get(url, { cancelToken: source.token, headers: { Authorization: \`Bearer \${token}\` } });
export const login = async ({ email, password }: { email: string; password: string }) => api.post("/login");
<input type="password" name="password" autoComplete="current-password" />
const { data: { access_token: accessToken } } = await response.json();
withXSRFToken: defaultToConfig2,
await user.type(screen.getByLabelText("Password"), "secret-password");
const secret = crypto.randomBytes(32).toString("hex");`,
  go: `
req.Header.Set("Authorization", "Bearer "+token)
cfg := Config{User: "admin", Password: "admin"}
dsn := fmt.Sprintf("postgres://%s:%s@%s/app", user, password, host)
token, err := jwt.Parse(tokenString, keyFunc)
if subtle.ConstantTimeCompare([]byte(password), []byte(want)) != 1 {`,
  java: `
String password = System.getenv("DB_PASSWORD");
spring.datasource.password=\${DB_PASSWORD}
connection.setRequestProperty("Authorization", "Basic " + encoded);
@Value("\${app.jwt.secret}") private String jwtSecret;`,
  shell: `
curl -H "Authorization: Bearer $TOKEN" https://api.example.com/v1/me
curl -u "$USER:$PASSWORD" https://api.example.com
export DB_PASSWORD=changeme
docker run -e POSTGRES_PASSWORD=postgres -p 5432:5432 postgres:16
TOKEN=$(gh auth token) npm publish
mysql --user=root --password="$MYSQL_PWD" app
psql postgres://postgres:postgres@localhost:5432/app
export OPENAI_API_KEY=sk-your-key-here
read -s -p "Password: " password`,
  yaml: `
  id-token: write
  token: \${{ secrets.GITHUB_TOKEN }}
  password: \${{ secrets.REGISTRY_PASSWORD }}
  POSTGRES_PASSWORD: postgres
  password: z
  secretKeyRef: { name: db, key: password }
  client_secret: "{{ vault_client_secret }}"
  apiKey: <your-api-key>
  access_token: !Ref AccessToken`,
};

const KEY = "k9Qx2mZ7vT4bWc1Rf8";

function written(text: string, size: number): string {
  const message = new OutputMessage();
  let kept = "";
  for (let at = 0; at < text.length; at += size) {
    kept = appendOutput(kept, message.push(text.slice(at, at + size)));
    expect(kept).not.toContain(KEY.slice(0, 8));
  }
  return appendOutput(kept, message.flush());
}

test.each(Object.entries(usual))("%s reads as it was written, and loses only a key beside it", (_, text) => {
  for (const line of text.trim().split("\n")) {
    for (const redact of [normalizeOutput, sanitizeToolOutput]) expect(redact(line)).toBe(line);
    expect([line, containsCredentialLikeText(line)]).toEqual([line, false]);
  }
  const beside = `${text}\n  api_key: "${KEY}"\n${text}`;
  const masked = beside.replace(KEY, transcriptRedaction.mask);
  expect(redactSecrets(beside, transcriptRedaction)).toBe(masked);
  for (const size of [1, 7, 50]) expect(written(beside, size)).toBe(masked);
});

test.each([
  `apiKey := "${KEY}"`,
  `const apiKey: string = "${KEY}";`,
  `let api_key: &str = "${KEY}";`,
  `$config = ['api_key' => '${KEY}'];`,
  `config["apiKey"] = "${KEY}"`,
  `client.setApiKey("${KEY}");`,
  `#define API_KEY "${KEY}"`,
  `process.env.API_KEY ?? "${KEY}"`,
  `<password>${KEY}</password>`,
  `{"command":"API_KEY := \\"${KEY}\\""}`,
  `API_KEY ?= ${KEY}`,
])("a key is hidden however a language gives it to its name: %s", (text) => {
  const masked = text.replace(KEY, transcriptRedaction.mask);
  expect(normalizeOutput(text)).toBe(masked);
  expect(sanitizeToolOutput(text)).not.toContain(KEY);
  expect(containsCredentialLikeText(masked)).toBe(false);
  expect(redactShareText(text)).toBe(text.replace(KEY, "[…]"));
  for (let size = 1; size <= text.length; size += 1) expect(written(text, size)).toBe(masked);
});

test.each([
  `password = "${KEY}"`,
  `password=b'${KEY}'`,
  `headers = {"Authorization": f"Bearer ${KEY}"}`,
  `token: ${KEY}`,
  `connect("postgres://app:${KEY}@db/app")`,
  'login("ann", password="Fluffy2019!")',
  '  password: "p4ssionfruit"',
  "DB_PASSWORD=Monkey1991",
  "Passwort / Password: letmein",
  "This is my password: letmein",
  "The gate's new password: letmein-17-Lock, says Ann",
  "Deploy with password: Fluffy2019!x and tell me",
  "パスワード：letmein",
])("%s holds what nobody should read, and loses no quote or bracket", (text) => {
  const masked = redactSecrets(text, transcriptRedaction);
  expect(masked).toContain(transcriptRedaction.mask);
  expect(masked).not.toMatch(/k9Q|Fluffy|p4ss|Monkey|letmein/);
  const signs = (code: string) => code.replace(/[^"'(){}]/g, "");
  expect(signs(masked)).toBe(signs(text));
});

test("others see no guessable password either, but what a program puts in, and what follows a key's first line", () => {
  const lines = ["const first = '-----BEGIN PRIVATE KEY-----';", 'h = {"X": f"Bearer {token}"}', "# The end"];
  expect(redactShareText(lines.join("\n"))).toBe(
    lines.join("\n").replace("-----BEGIN PRIVATE KEY-----", "[…]"),
  );
  expect(redactShareText('login(password="letmein")')).not.toContain("letmein");
});
