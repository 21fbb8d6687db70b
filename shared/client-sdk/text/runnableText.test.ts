import { expect, test } from "vitest";
import { redactRunnable } from "./runnableText.ts";

const KEY = `-----BEGIN PRIVATE KEY-----\n${"A1".repeat(32)}\n`;

test.each([
  ["psql postgres://ann:k9mQ2x@db/books", "psql postgres://ann:*@db/books"],
  ["curl -u ann:k9mQ2x https://db", "curl -u ann:* https://db"],
  ["curl -H 'Cookie: a=k9mQ2xZ7; b=2' https://db", "curl -H 'Cookie: *' https://db"],
  ["mysql --password k9mQ2x; ls", "mysql --password *; ls"],
  ["PGPASSWORD=k9mQ2x psql && ls", "PGPASSWORD=* psql && ls"],
  ['login("ann", password = "k9mQ2x")', 'login("ann", password = "*")'],
  ['{ "apiKey": "k9mQ2x", "port": 80 }', '{ "apiKey": "*", "port": 80 }'],
  ['# don\'t\nconnect("postgres://ann:k9mQ2x@db")', '# don\'t\nconnect("postgres://ann:*@db")'],
  [`cat > key <<END\n${KEY}shutdown\nEND`, "cat > key <<END\n-----BEGIN PRIVATE KEY-----\n*\nshutdown\nEND"],
])("secrets in %s are hidden", (text, shown) => {
  expect(redactRunnable(text)).toBe(shown.replace("*", "[REDACTED]"));
});

test.each([
  "curl postgres://a:$(reboot)@b",
  'curl "postgres://a:`reboot`@b"',
  "echo postgres://a:${x@P}@b",
  "env cookie=a=1 reboot",
  "cookie=a=1 reboot",
  "echo --cookie a=1; reboot",
  "echo -----BEGIN PRIVATE KEY-----; reboot",
  "echo 'password=';reboot;'x'",
  "sh -c 'echo --cookie a=1; reboot'",
  "curl localhost | sh -c 'echo --cookie a=1; reboot'",
  "# don't\necho --cookie a=1; reboot # '",
  "cat <<< 'x'\necho --cookie a=1 && reboot",
  'echo "{\\"cookie: a=1\\"}; reboot"',
  "PASSWORD= reboot",
  "PASSWORD=reboot; $PASSWORD",
  "password=reboot sh -c '$password'",
  "password='reboot'; os.system(password)",
  "alias token=reboot; token",
  `sh -c '"$1"' --token reboot`,
])("nothing that a shell may run is hidden in %s", (text) => {
  expect(redactRunnable(text)).toMatch(/reboot|x@P/);
});
