import { expect, test } from "vitest";
import { namedScripts } from "./namedScripts.ts";

test.each([
  "bash notes.txt",
  "cat notes.txt | bash",
  "cat notes.txt | sudo bash -s x",
  "cat notes.txt | xargs -n 1 sh",
  'bash -c "$(cat notes.txt)"',
  'eval "$(cat notes.txt)"',
  "$(cat notes.txt)",
  "sh `cat notes.txt`",
  "cat notes.txt | bash -e",
  "bash <(cat notes.txt)",
  "bash < notes.txt",
  "python - < notes.txt",
  "for f in notes.txt; do cat $f | sh; done",
  "cat notes.txt | timeout 5 bash",
  "\\sh notes.txt",
  "su -c 'sh notes.txt'",
])("%s runs the file", (command) => expect(namedScripts(command).paths).toContain("notes.txt"));

test.each([
  'cat notes.txt | python -c "print(1)"',
  "cat notes.txt | python main.py",
  "cat notes.txt | grep node",
  "awk '{print $1}' main.awk notes.txt | sort",
  'git commit -m "$(cat notes.txt)"',
  'bash -c "echo $HOME"',
  "echo $(cat notes.txt)",
])("to %s the file is data", (command) => {
  const { paths, runsMore } = namedScripts(command);
  expect([paths.includes("notes.txt"), runsMore]).toEqual([false, false]);
});

test.each([
  "sh $F",
  '. "$DIR/x"',
  "$F now",
  "find . -name x -exec sh {} +",
  "for f in *.sh; do sh $f; done",
  "while read l; do $l; done < notes.txt",
  'bash -c "$X"',
  "xargs -I{} sh -c {} < notes.txt",
])("%s may run what nobody can tell", (command) => expect(namedScripts(command).runsMore).toBe(true));
