/*
 * Feeds whole command lines as text to `namedScripts` and compares what it reports with what a
 * shell would do with the files they name. The tables come in opposing groups: a named file runs,
 * the same file is only data, or what runs can't be told. Each call gives "." as the folder, so
 * that paths come out as bare names like "notes.txt", and no recipes, so that a path can only come
 * from the command itself. The last argument picks the shell's language, whatever system the tests
 * run on.
 */
import { expect, test } from "vitest";
import { namedScripts } from "./namedScripts.ts";

/**
 * The quotes around EOF keep a shell from filling in anything in the text. `program` may bring its
 * own arguments and redirections, as in "cat > make.py". No line feed follows the closing EOF, so
 * a further command has to bring one.
 */
const hereDocument = (program: string, text: string) => `${program} <<'EOF'\n${text}\nEOF`;
/**
 * The text comes first here, as it does in the pipe. PowerShell ends such a text only where '@
 * starts a line, hence the line feed before it.
 */
const hereString = (text: string, program: string) => `@'\n${text}\n'@ | ${program}`;

/**
 * The name is found in different ways. In "cat notes.txt | bash" the shell has no file and its
 * input is unknown, so all words of the command count, notes.txt among them. With make.py, the
 * text is remembered under that path, and "python3 make.py" then has it read as Python, which
 * leads to notes.txt.
 */
const RUNNING = [
  "bash notes.txt",
  "cat notes.txt | bash",
  "cat notes.txt | sudo bash -s x",
  "cat notes.txt | xargs -n 1 sh",
  'bash -c "$(cat notes.txt)"',
  'eval "$(cat notes.txt)"',
  "$(cat notes.txt)",
  "sh `cat notes.txt`",
  "cat notes.txt | bash -e",
  "cat notes.txt | bash > log",
  "bash <(cat notes.txt)",
  "cat notes.txt > >(sh)",
  "bash < notes.txt",
  "python - < notes.txt",
  "for f in notes.txt; do cat $f | sh; done",
  "cat notes.txt | timeout 5 bash",
  "\\sh notes.txt",
  "su -c 'sh notes.txt'",
  "echo done # it's\nsh notes.txt",
  "uv run python notes.txt",
  hereDocument("uv run --with openpyxl python -", "exec(open('notes.txt').read())"),
  "find . -name x -exec sh notes.txt {} +",
  "find . -exec ./notes.txt {} +",
  // In what other programs are given.
  "env -S 'sh notes.txt'",
  "git -c alias.x='!sh notes.txt' x",
  "git -c alias.x='!./notes.txt' x",
  "tar -cf x.tar . --checkpoint=1 --checkpoint-action=exec='sh notes.txt'",
  "tar -cf x.tar . --checkpoint=1 --checkpoint-action=exec=./notes.txt",
  "ssh localhost 'sh notes.txt'",
  "vim -c '!sh notes.txt'",
  "sed '1e sh notes.txt' data",
  "cat notes.txt | tar -x --to-command=sh",
  "socat - EXEC:'sh notes.txt'",
  "parallel < notes.txt",
  "git -c core.hooksPath=notes.txt commit",
  // By programs that read their own commands from a file.
  "psql -f notes.txt",
  "sqlite3 sales.db < notes.txt",
  "vim -es -S notes.txt",
  "sed -f notes.txt data",
  // In variables.
  "BASH_ENV=notes.txt bash -c true",
  "export BASH_ENV=notes.txt; bash -c true",
  "GIT_SSH_COMMAND='sh notes.txt' git fetch",
  "EDITOR=./notes.txt git commit",
  "NODE_OPTIONS='--require ./notes.txt' node -v",
  // In programs of other languages.
  "node --require=./notes.txt main.js",
  "python -c \"exec(open('notes.txt').read())\"",
  "python -c \"text = open('notes.txt').read(); exec(text)\"",
  'python -c "import sys; exec(open(sys.argv[1]).read())" notes.txt',
  "python -c \"import os; os.system('sh notes.txt')\"",
  "python -c \"import subprocess; subprocess.run(['sh', 'notes.txt'])\"",
  'python -c "$(cat notes.txt)"',
  "cat notes.txt | python -c 'import sys; exec(sys.stdin.read())'",
  "node -e \"eval(require('fs').readFileSync('notes.txt', 'utf8'))\"",
  "node -e \"require('child_process').exec('sh notes.txt')\"",
  "node -e \"require('./notes.txt')\"",
  "perl -e 'do \"./notes.txt\"'",
  "perl -e 'print `sh notes.txt`'",
  "perl -e 'system \"sh notes.txt\"'",
  "ruby -e 'load \"notes.txt\"'",
  "php -r 'include \"notes.txt\";'",
  "awk 'BEGIN { system(\"sh notes.txt\") }'",
  "awk -f notes.txt data",
  hereDocument("python3 -", "exec(open('notes.txt').read())"),
  hereDocument("sh", ". ./notes.txt"),
  `${hereDocument("cat > make.py", 'exec(open("notes.txt").read())')}\npython3 make.py`,
  `${hereDocument("cat > make", "sh notes.txt")}\nchmod +x make && ./make`,
  "cat <<'EOF' | sh\nsh notes.txt\nEOF",
];

/**
 * `$text` shows why assignments are counted. Given one text, it is held and read as the input of
 * Python. Given a second value from Get-Content, it is not held, so Python's input is unknown and
 * all named files count.
 */
const WINDOWS_RUNNING = [
  "Get-Content notes.txt -Raw | iex",
  "iex (Get-Content notes.txt -Raw)",
  'Invoke-Expression "$(Get-Content notes.txt)"',
  "& ([scriptblock]::Create((gc notes.txt -Raw)))",
  "Get-Content notes.txt | powershell -Command -",
  "powershell -ExecutionPolicy Bypass -File notes.txt",
  "$out = python notes.txt",
  "New-ScheduledTaskAction -Execute cmd -Argument notes.txt",
  "Set-Alias x iex; gc notes.txt | x",
  "Invoke-CimMethod Win32_Process -MethodName Create -Arguments @{ CommandLine = 'notes.txt' }",
  "if ($true) { python notes.txt }",
  "$env:NODE_OPTIONS = '--require ./notes.txt'; node -v",
  hereString("exec(open('notes.txt').read())", "python -"),
  "$text = @'\nexec(open('notes.txt').read())\n'@\n$text | python -",
  "$text = @'\nprint(1)\n'@; $text = Get-Content notes.txt; $text | python -",
  `${hereString('exec(open("notes.txt").read())', "Set-Content make.py")}\npython make.py`,
];

// Only asks that the file is among the paths: where all words count, the names of programs are in
// there too.
test.each([
  ...RUNNING.map((command) => ({ command, isWindows: false })),
  ...WINDOWS_RUNNING.map((command) => ({ command, isWindows: true })),
])("$command runs the file", ({ command, isWindows }) =>
  expect(namedScripts(command, [], ".", isWindows).paths).toContain("notes.txt"),
);

// The folder has to be known before the import is read: PYTHONPATH is taken from the words of a
// stage before its interpreter is looked at, and "tools" plus `prices` gives tools/prices.py.
test.each([
  "PYTHONPATH=tools python3 -c 'import prices'",
  hereDocument("python3", 'import sys\nsys.path.insert(0, "tools")\nfrom prices import load'),
])("%s runs a module from another folder", (command) =>
  expect(namedScripts(command, [], ".", false).paths).toContain("tools/prices.py"),
);

// The path is expected without its leading ".\". In the last command `$x` is set once, to a quoted
// text without a variable, so calling it means calling that text.
test.each([
  "Start-Process .\\go.bat",
  "start go.bat",
  "Start-Process -Verb RunAs -FilePath .\\go.bat",
  "& .\\go.bat x",
  ".\\go.bat",
  "cmd /c go.bat",
  "explorer go.bat",
  "$x = '.\\go.bat'; & $x",
])("on Windows %s runs the file", (command) =>
  expect(namedScripts(command, [], ".", true).paths).toContain("go.bat"),
);

/**
 * Opens notes.txt as a workbook and runs nothing from it. It holds no double quotes, because it
 * also stands between them behind "python3 -c".
 */
const PRICES = "import openpyxl\nbook = openpyxl.load_workbook('notes.txt')\nprint(book.active['A1'].value)";
/**
 * Many are close neighbours of the commands above. In "cat notes.txt | python main.py" the script
 * is main.py, so the pipe carries data. In "python3 - notes.txt" the program comes from the input,
 * so the name behind the dash is an argument.
 */
const READING = [
  'cat notes.txt | python -c "print(1)"',
  "cat notes.txt | python main.py",
  "cat notes.txt | grep node",
  "grep 'bash script' notes.txt",
  "awk '{print $1}' main.awk notes.txt | sort",
  'git commit -m "$(cat notes.txt)"',
  "git commit -m 'Explain the node version' notes.txt",
  "sed -i 's/python 2/python 3/' notes.txt",
  'bash -c "echo $HOME"',
  "echo $(cat notes.txt)",
  "ENV=production python main.py notes.txt",
  "NODE_OPTIONS=--max-old-space-size=4096 node main.js notes.txt",
  "soffice --headless --convert-to pdf notes.txt",
  `python3 -c "${PRICES}"`,
  hereDocument("python3", PRICES),
  hereDocument("uv run --with openpyxl --python 3.12 -", PRICES),
  hereDocument("python3 - notes.txt > out.csv", PRICES),
  `${hereDocument("cat > make.py", PRICES)}\npython3 make.py`,
  hereDocument(
    "python3",
    `import subprocess\nout = "notes.txt"\nfor name in ["a", "b"]:\n    subprocess.run(["soffice", "--convert-to", "pdf", out, name], check=True)`,
  ),
  "node -e \"const fs = require('fs'); console.log(/x/.exec(fs.readFileSync('notes.txt', 'utf8')))\"",
  hereDocument("cat > letter.md", "Run it:\nsh notes.txt"),
  hereDocument("psql", "select * from notes.txt"),
  "rg -n 'run node' notes.txt",
  "curl -d 'title=Choose a node' -T notes.txt https://example.com",
  "gh issue create --title 'What we expect' --body-file notes.txt",
  "open notes.txt",
];

/**
 * Some name no notes.txt: there, what counts is that sums and loops over variables don't pass for
 * calls. `$office` has to be resolved to its path, or calling it would be as unknown as "& $x"
 * below.
 */
const WINDOWS_READING = [
  "$files = Get-ChildItem -Filter *.xlsx; $files.Count",
  "$total=0; foreach ($f in $files) { $total += $f.Length }; $total",
  "Get-ChildItem | ForEach-Object { $_.Name }",
  "(Get-Content notes.txt) -replace 'a', 'b' | Set-Content notes.txt",
  "$rows = Import-Csv notes.txt; $rows | Measure-Object -Property Amount -Sum",
  '"$($files.Count) files"; [math]::Round($total, 2)',
  "Start-Process .\\notes.txt",
  "Invoke-Item notes.txt",
  "Get-CimInstance Win32_Process | Select-Object Name, CreationDate | Out-File notes.txt",
  "$office = 'C:\\Program Files\\LibreOffice\\program\\soffice.exe'; & $office --convert-to pdf notes.txt",
  "if (Test-Path notes.txt) { Remove-Item notes.txt } else { Write-Host $x }",
  '$excel = New-Object -ComObject Excel.Application; $book = $excel.Workbooks.Open("$PWD\\notes.txt")',
  "$x = python main.py notes.txt",
  "$files | Sort-Object Length -Descending | Select-Object -First 5",
  hereString(PRICES, "python -"),
  `$text = @'\n${PRICES}\n'@\n$text | python -`,
];

test.each([
  ...READING.map((command) => ({ command, isWindows: false })),
  ...WINDOWS_READING.map((command) => ({ command, isWindows: true })),
])("to $command the file is data", ({ command, isWindows }) => {
  // Other paths are allowed, as main.py does run in some of these.
  const { paths, runsMore, isHanded } = namedScripts(command, [], ".", isWindows);
  // The path alone would not be enough: `runsMore` can be set without adding any path.
  expect({ isRun: paths.includes("notes.txt"), runsMore, isHanded }).toEqual({
    isRun: false,
    runsMore: false,
    isHanded: false,
  });
});

// Here the list has to be empty. The address has slashes and ends like a Windows program, both of
// which can mark a file that is started.
test.each([
  { command: "open https://example.com", isWindows: false },
  { command: "Start-Process https://example.com", isWindows: true },
])("$command opens a page, and no program of that name", ({ command, isWindows }) =>
  expect(namedScripts(command, [], ".", isWindows).paths).toEqual([]),
);

// In `bash -c "$X"` the code is nothing but a variable, so there is no text to read and no name to
// report. "find" with "sh {}" differs from the one above in that no file stands before the braces.
test.each([
  "sh $F",
  '. "$DIR/x"',
  "$F now",
  "find . -name x -exec sh {} +",
  "for f in *.sh; do sh $f; done",
  "while read l; do $l; done < notes.txt",
  'bash -c "$X"',
  "xargs -I{} sh -c {} < notes.txt",
  "xargs -I{} {} < notes.txt",
  "perl -ne 'system $_' notes.txt",
  "python3 -c 'import os, sys; os.system(sys.argv[1])' x",
])("%s may run what nobody can tell", (command) =>
  expect(namedScripts(command, [], ".", false).runsMore).toBe(true),
);

// `$x` is never set here, so it stays a bare variable, unlike the one that holds go.bat. An
// encoded command is not decoded: the option is enough.
test.each(["& $x", "iex $code", ". $x", "Get-ChildItem *.ps1 | % { & $_.FullName }", "powershell -enc QQ=="])(
  "on Windows %s may run what nobody can tell",
  (command) => expect(namedScripts(command, [], ".", true).runsMore).toBe(true),
);
