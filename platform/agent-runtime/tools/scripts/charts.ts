/** The library knows no charts: those that a sheet names in "!charts" come into the file that it has written. */
export const CHARTS = String.raw`{
  const { utils, write } = XLSX, TYPES = ["bar", "column", "line", "pie"];
  const isDay = (cell) => cell?.t === "n" && XLSX.SSF.is_date(cell.z ?? "");
  const describe = (book, own, { type = "column", title, categories, values, at }, index) => {
    // They may be on another sheet, as in "Sales!$B$2:$B$13".
    const rangeOf = (given) => {
      const [, quoted, plain, cells] = /^=?(?:'((?:[^']|'')+)'!|([^'!]+)!)?(\$?[A-Z]+\$?\d+(?::\$?[A-Z]+\$?\d+)?)$/i.exec(given) ?? [];
      const sheet = quoted?.replaceAll("''", "'") ?? plain ?? own;
      return cells && book.Sheets[sheet] ? { sheet, ...utils.decode_range(cells.replaceAll("$", "").toUpperCase()) } : undefined;
    };
    const [range, place] = [rangeOf(values), rangeOf(at)];
    let labels = rangeOf(categories);
    if (!TYPES.includes(type) || !range || (categories && !labels) || (at && !place))
      throw new Error('A chart is { type: "column", title: "Sales", categories: "A2:A13", values: "B2:C13", at: "E2" }, of the types ' + TYPES.join(", ") + ". Above its values stand their names.");
    const part = (sheet, column, from, to, isName = false) => {
      const cells = Array.from({ length: to - from + 1 }, (_, row) => book.Sheets[sheet][utils.encode_cell({ r: from + row, c: column })]);
      const areDays = !isName && cells.every(isDay), [first, last] = [from, to].map((row) => "$" + utils.encode_col(column) + "$" + (row + 1));
      return {
        cells: "'" + sheet.replaceAll("'", "''") + "'!" + first + (to > from ? ":" + last : ""),
        values: cells.map((cell) => (cell?.t === "n" && (areDays || !isDay(cell)) ? cell.v : cell?.w ?? cell?.v ?? "")),
        format: areDays ? cells[0].z : undefined,
      };
    };
    const [{ values: [top] }] = [part(range.sheet, range.s.c, range.s.r, range.s.r)];
    // Some name the headings, too.
    const start = range.s.r + Number(range.e.r > range.s.r && typeof top === "string" && top !== "");
    if (labels?.s.r === range.s.r) labels = { ...labels, s: { ...labels.s, r: start } };
    const corner = place?.s ?? { c: utils.decode_range(book.Sheets[own]["!ref"] ?? "A1").e.c + 2, r: 1 + 17 * index };
    // Excel takes a name as a text only, also that of a month.
    const nameOf = (column) => (start > 0 ? part(range.sheet, column, start - 1, start - 1, true) : undefined);
    return {
      sheet: own, type, title, column: corner.c, row: corner.r,
      series: Array.from({ length: range.e.c - range.s.c + 1 }, (_, offset) => range.s.c + offset).map((column) => ({
        name: nameOf(column)?.values[0] === "" ? undefined : nameOf(column),
        labels: labels && part(labels.sheet, labels.s.c, labels.s.r, labels.e.r),
        values: part(range.sheet, column, start, range.e.r),
      })),
    };
  };
  XLSX.write = (book, settings = {}) => {
    const { bookType = "xlsx", type } = settings;
    const drawn = book.SheetNames.map((name) => [name, book.Sheets[name], [book.Sheets[name]?.["!charts"] ?? []].flat()]).filter(([, , charts]) => charts.length > 0);
    if (drawn.length === 0 || !["xlsx", "xlsm"].includes(bookType)) return write(book, settings);
    for (const [, sheet] of drawn) delete sheet["!charts"];
    const written = write(book, { ...settings, type: "array" }), found = XLSX.read(written);
    for (const [, sheet, charts] of drawn) sheet["!charts"] = charts;
    const bytes = addCharts(written, JSON.stringify(drawn.flatMap(([name, , charts]) => charts.map((chart, index) => describe(found, name, chart, index)))));
    if (revised.has(written)) revised.set(bytes, revised.get(written));
    return type === "base64" ? bytes.toBase64() : bytes;
  };
}`;
