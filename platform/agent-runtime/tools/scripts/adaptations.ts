/**
 * What the libraries of scripts do otherwise here. Their usual ways to read and write files work, too, since models
 * know these by heart.
 */
export const ADAPTATIONS = {
  docx: String.raw`{
    const { Packer, patchDocument } = docx;
    Packer.toBuffer = async (...given) => new Uint8Array(await Packer.toArrayBuffer(...given));
    docx.patchDocument = (settings) => patchDocument({ ...settings, outputType: "uint8array" });
  }`,
  pdf: String.raw`{
    const { EncryptedPDFError, PDFBool, PDFDocument, PDFDropdown, PDFForm, PDFName, PDFOptionList, PDFTextField, StandardFontEmbedder, toUint8Array } = PDFLib;
    // Scripts tell a form's fields apart by these, which its browser build has shortened.
    for (const [name, value] of Object.entries(PDFLib)) if (typeof value === "function") Object.defineProperty(value, "name", { value: name });
    // Banks and offices lock what they send against changes. Read as it is, its pages would come out empty.
    const { load } = PDFDocument;
    PDFDocument.load = async (given, { ignoreEncryption, password = "", ...settings } = {}) => {
      try {
        return await load.call(PDFDocument, given, settings);
      } catch (failure) {
        if (!(failure instanceof EncryptedPDFError)) throw failure;
      }
      const unlocked = await unlock(toUint8Array(given), password).catch((failure) => {
        if (!/password/i.test(failure.message)) throw failure;
        throw new Error("This PDF opens only with its password, which the user may know: pdf.PDFDocument.load(bytes, { password })");
      });
      return load.call(PDFDocument, unlocked, settings);
    };
    class Missing extends Error {}
    // It would write a question mark in place of each.
    const { encodeText } = StandardFontEmbedder.prototype;
    StandardFontEmbedder.prototype.encodeText = function (text) {
      const missing = Array.from(text).find((sign) => !this.encoding.canEncodeUnicodeCodePoint(sign.codePointAt(0)));
      if (missing === undefined) return encodeText.call(this, text);
      throw new Missing("PDFs have no font of their own for “" + missing + "”: print an HTML file with this text by export_pdf, and join its pages, or draw them onto others with embedPdf and drawPage.");
    };
    // Whoever opens a form has a font for its entries.
    let isFlattened = false;
    for (const { prototype } of [PDFDropdown, PDFOptionList, PDFTextField]) {
      const update = prototype.defaultUpdateAppearances;
      prototype.defaultUpdateAppearances = function (font) {
        try {
          update.call(this, font);
        } catch (failure) {
          if (isFlattened || !(failure instanceof Missing)) throw failure;
          this.doc.catalog.getOrCreateAcroForm().dict.set(PDFName.of("NeedAppearances"), PDFBool.True);
          for (const { dict } of this.acroField.getWidgets()) dict.delete(PDFName.of("AP"));
        }
      };
    }
    const { flatten } = PDFForm.prototype;
    PDFForm.prototype.flatten = function (...settings) {
      isFlattened = true;
      try {
        return flatten.apply(this, settings);
      } finally {
        isFlattened = false;
      }
    };
  }`,
  Slides: String.raw`{
    const Plain = PptxGenJS;
    // By these it asks for the pictures that are given as paths.
    globalThis.XMLHttpRequest = class {
      open(_method, path) { this.path = path; }
      send() {
        if (/\.(?:avif|hei[cf]|webp)$/i.test(this.path)) throw new Error("PowerPoint doesn't show " + this.path + ". In place of the path, give data: \"data:image/jpeg;base64,\" + (await jpeg(files[path], 1600)).toBase64()");
        this.response = { path: this.path, bytes: given(this.path) };
        this.onload();
      }
    };
    globalThis.FileReader = class {
      readAsDataURL({ path, bytes }) { this.result = "data:image/" + path.split(".").pop().toLowerCase() + ";base64," + bytes.toBase64(); this.onloadend(); }
    };
    globalThis.PptxGenJS = class extends Plain {
      write() { return super.write({ outputType: "uint8array" }); }
      async writeFile({ fileName = "slides.pptx" } = {}) { out[fileName] = await this.write(); return fileName; }
    };
  }`,
  zip: String.raw`{
    const { unzipSync } = fflate;
    fflate.unzipSync = (bytes, settings) => {
      // Its files would come out as noise.
      if (isLocked(bytes)) throw new Error("This ZIP file opens only with its password. Ask the user to unpack it.");
      return unzipSync(bytes, { filenameDecoder: archivedName, ...settings });
    };
  }`,
  xlsx: String.raw`{
    const { SSF, read, utils, write } = XLSX;
    const [ZIP, COMPOUND] = [0x50, 0xd0];
    const days = (date) => Date.UTC(...date) / 86400000 + 25569;
    const [LOCAL_DAY, FIRST_DAY] = ["m/d/yy", 60];
    const allCells = (sheet) => sheet?.["!data"]?.flat() ?? Object.values(sheet ?? {});
    const cellsOf = (sheet) => allCells(sheet).filter((cell) => cell?.z && cell.z !== "General");
    // The library can't read "dd.mm.yyyy" and "yyyy年m月d日", which many programs write without quotes.
    const readable = (format) =>
      format.replace(/"[^"]*"|[\\_*].|\[[^\]]*\]|上午\/下午|([^\x20-\x7E]+)|(?<=[dmy])\./gi, (part, foreign) => (foreign ? '"' + foreign + '"' : part === "." ? "\\." : part));
    const daysOf = ({ t, v }) => {
      const days = t === "d" ? new Date(v) / 86400000 + 25569 : v;
      return t === "d" && days < FIRST_DAY ? days - 1 : days;
    };
    const settleDays = (book) => {
      const settings = book.Workbook?.WBProps ?? {};
      for (const sheet of Object.values(book.Sheets ?? {})) {
        // A day that comes into such a cell would show as a number.
        for (const cell of allCells(sheet)) if (cell?.z === "General") delete cell.z;
        for (const cell of cellsOf(sheet)) {
          // In a column of amounts, the heading "Price" would be called " Price ", which no script asks for.
          if (cell.t === "s") cell.w = cell.v;
          if (cell.t === "d") stored.add(cell.v);
          if (!SSF.is_date(cell.z)) continue;
          // Among days, "open" would be read as a day that doesn't exist.
          if (cell.t === "s" || cell.t === "b") delete cell.z;
          else if (cell.w === undefined) cell.z = readable(cell.z);
          // Some workbooks count their days from 1904.
          if (!settings.date1904) continue;
          if (cell.t === "n" && cell.v >= FIRST_DAY) cell.v += 1462;
          else if (cell.t === "d" && daysOf(cell) < 1462 + FIRST_DAY) stored.add((cell.v = new Date(cell.v - 1461 * 86400000)));
          else continue;
          delete cell.w;
        }
      }
      settings.date1904 = false;
      return book;
    };
    // What a script changes shows in the sums that depend on it, as in a spreadsheet program.
    const origins = new WeakMap();
    // A script may have asked for some of the sheets only.
    const formulasOf = (book) => Object.entries(book.Sheets ?? {}).flatMap(([sheet, cells]) => Object.entries(cells ?? {}).flatMap(([name, cell]) => (cell?.f ? [{ sheet, name, cell }] : [])));
    const fillIn = (book, workbook, changes = []) => {
      for (const [sheet, name, value] of JSON.parse(calculate(workbook, JSON.stringify(changes)))) {
        const cell = book.Sheets[sheet]?.[name];
        if (!cell) continue;
        delete cell.w;
        Object.assign(cell, { t: { boolean: "b", string: "s" }[typeof value] ?? "n", v: value });
      }
    };
    const nameCells = (book, workbook) => {
      const formulas = formulasOf(book).flatMap(({ sheet, name, cell }) => (cell.f.includes("[") ? [[sheet, name, cell.f]] : []));
      if (formulas.length > 0)
        for (const [sheet, name, formula] of JSON.parse(withoutTables(workbook, JSON.stringify(formulas)))) {
          const cell = book.Sheets[sheet][name];
          if (formula) cell.f = formula;
          else delete cell.f;
        }
    };
    const noteValues = (book) => {
      if (formulasOf(book).length > 0)
        for (const sheet of Object.values(book.Sheets)) origins.set(sheet, { book, values: new Map(Object.entries(sheet).map(([name, cell]) => [name, cell?.v])) });
      return book;
    };
    // The library's days begin in Greenwich, and those that a script puts into cells where its user is.
    const stored = new WeakSet();
    const settleGivenDays = (sheet) => {
      for (const cell of Object.values(sheet ?? {})) {
        const day = cell?.t === "d" && cell.v;
        if (day) cell.z ??= LOCAL_DAY;
        if (!(day instanceof Date) || stored.has(day) || day % 86400000 === 0) continue;
        if (day.getHours() + day.getMinutes() + day.getSeconds() + day.getMilliseconds() === 0) cell.v = new Date(Date.UTC(day.getFullYear(), day.getMonth(), day.getDate()));
      }
    };
    const settleSums = (sheet) => {
      settleGivenDays(sheet);
      const { book } = origins.get(sheet) ?? {};
      if (!book) return sheet;
      const changes = book.SheetNames.flatMap((name) => {
        const cells = book.Sheets[name], values = origins.get(cells)?.values ?? new Map();
        return [...new Set([...values.keys(), ...Object.keys(cells)])].filter((cell) => cells[cell]?.v !== values.get(cell)).map((cell) => [name, cell]);
      });
      if (changes.length > 0) {
        fillIn(book, write(book, { type: "array" }), changes);
        noteValues(book);
      }
      return sheet;
    };
    // A sheet that goes into another workbook keeps the results of formulas that name what it leaves behind.
    const settle = (book, name) => {
      const sheet = settleSums(book.Sheets[name]);
      const { book: origin = book } = origins.get(sheet) ?? {};
      if (origin === book) return sheet;
      const names = (origin.Workbook?.Names ?? []).map(({ Name }) => Name);
      const isHere = (word) =>
        word.endsWith("!") ? book.SheetNames.includes(word.replace(/^'|'?!$/g, "").replaceAll("''", "'")) : !names.includes(word);
      const fixed = Object.entries(sheet).flatMap(([at, cell]) => {
        const words = cell?.f?.replace(/"[^"]*"/g, "").match(/'(?:[^']|'')+'!|[\p{L}_][\p{L}\p{N}_.]*!?/gu) ?? [];
        return words.every(isHere) ? [] : [[at, { ...cell, f: undefined }]];
      });
      if (fixed.length > 0) book.Sheets[name] = { ...sheet, ...Object.fromEntries(fixed) };
      return book.Sheets[name];
    };
    const clockOf = (value) => (Math.round(value * 86400) % 60 ? "[h]:mm:ss" : "[h]:mm");
    const named = new WeakSet();
    // What a script gives as a date may be a time, too.
    const nameTimes = (sheet) => {
      for (const cell of cellsOf(sheet)) {
        const days = cell.z === LOCAL_DAY ? daysOf(cell) : 0;
        if (!(days % 1 || (days > 0 && days < FIRST_DAY))) continue;
        cell.z = days < FIRST_DAY ? clockOf(days) : "yyyy-mm-dd hh:mm";
        named.add(cell);
        delete cell.w;
      }
      return sheet;
    };
    // What a script changes in a workbook is written into that itself, since the library keeps neither looks nor charts.
    const sources = new WeakMap();
    const sheetNames = new Set();
    const wordsOf = (value) => JSON.stringify(value) ?? "";
    const OWN_PARTS = ["!cols", "!merges", "!autofilter"];
    const partsOf = (sheet) => Object.entries(sheet).filter(([name, value]) => name[0] === "!" && !["!ref", "!fullref", ...OWN_PARTS].includes(name));
    const settingsOf = ({ Workbook = {} }) => wordsOf([Workbook.Names, Workbook.Sheets?.map(({ Hidden }) => Hidden)]);
    const valueOf = ({ t, v, w }) => (v instanceof Date ? daysOf({ t, v }) : t === "e" ? w : v);
    const noteSource = (book, data, isFrom1904) => {
      const sheets = Object.entries(book.Sheets).map(([name, sheet]) => {
        const cells = Object.entries(sheet).flatMap(([at, cell]) => (at[0] === "!" ? [] : [[at, { ...cell, v: valueOf(cell), s: wordsOf(cell.s) }]]));
        return [name, { sheet, parts: wordsOf(partsOf(sheet)), own: OWN_PARTS.map((part) => wordsOf(sheet[part])), cells: new Map(cells), places: new Map(Object.entries(sheet).map(([at, cell]) => [cell, at])) }];
      });
      const source = { data, isFrom1904, names: [...book.SheetNames], settings: settingsOf(book), sheets: new Map(sheets) };
      sources.set(book, source);
      for (const [name, { sheet }] of sheets) sources.set(sheet, { ...source, name });
      return book;
    };
    const isAlike = (one, other) => one === other || (typeof one === "number" && typeof other === "number" && Math.abs(one - other) < 1e-9);
    // Sorted or shortened, a list still has its headings.
    const hasHeadings = (sheet, cells) => {
      const [first = ""] = cells.keys();
      const rows = [placeOf(first)[1], headingRowOf(cells)];
      return [...cells].every(([at, { v, f }]) => f !== undefined || !rows.includes(placeOf(at)[1]) || sheet[at]?.v === v);
    };
    const placeOf = (at) => [at.replace(/\d/g, ""), Number(at.replace(/\D/g, ""))];
    // Many delete a row by moving up those below it, and have the sheet end above the last one, which still stands there.
    const withoutRest = (sheet, places) => {
      if (!Object.entries(sheet).some(([at, cell]) => at[0] !== "!" && places.has(cell) && places.get(cell) !== at)) return undefined;
      const { e: end } = utils.decode_range(sheet["!ref"]);
      return Object.fromEntries(Object.entries(sheet).filter(([at]) => at[0] === "!" || (placeOf(at)[1] <= end.r + 1 && utils.decode_col(placeOf(at)[0]) <= end.c)));
    };
    const lastRowOf = (cells) => Array.from(cells, ([at, cell]) => (valueOf(cell) ?? "") === "" && !cell.f ? 0 : placeOf(at)[1]).reduce((one, other) => Math.max(one, other), 0);
    const rowsOf = (cells) => {
      const rows = [];
      for (const [at, cell] of cells) {
        // The library leaves out what a formula can't calculate.
        const value = (cell.t === "e" ? "" : valueOf(cell)) ?? "", [column, row] = placeOf(at);
        if (value !== "") (rows[row] ??= []).push([column, typeof value === "number" ? Number(value.toPrecision(12)) : value]);
      }
      return Array.from(rows, (row = []) => row.sort());
    };
    // A title stands by itself, and a total above a list beside its sum.
    const headingRowOf = (cells) => {
      const texts = [...cells].filter(([, { v, f }]) => typeof v === "string" && v !== "" && f === undefined);
      const rows = Array.from(texts, ([at]) => placeOf(at)[1]);
      return rows.find((row, at) => row === rows[at + 1]) ?? rows[0];
    };
    // The columns in which a script has given no row another value.
    const columnsKept = (rows) => {
      const [old, now] = rows.map((each) => {
        const columns = new Map();
        for (const [column, value] of each.flat()) columns.set(column, (columns.get(column) ?? new Set()).add(value));
        return columns;
      });
      return new Set([...old.keys()].filter((column) => now.has(column) && (old.get(column).isSubsetOf(now.get(column)) || now.get(column).isSubsetOf(old.get(column)))));
    };
    // What tells each row from all others, before and now: a name that no other one has, or else all that it still says.
    const keysOf = (before, cells, nameColumn) => {
      const named = [before, cells].map((each) => rowsByName(each, nameColumn)), rows = [before, cells].map(rowsOf), kept = columnsKept(rows);
      return rows.map((each, at) => {
        const keys = each.map((row) => (row.length > 0 ? wordsOf(row.filter(([column]) => kept.has(column))) : "")), others = named[1 - at];
        for (const [name, row] of named[at]) if (row && (others.get(name) || !others.has(name))) keys[row] = name;
        return keys;
      });
    };
    // Where each row of a list stands now.
    const movesOf = (old, rows) => {
      const places = Map.groupBy(rows.keys(), (row) => rows[row]);
      return old.flatMap((key, row) => {
        const place = key && places.get(key)?.shift();
        return place ? [[row, place]] : [];
      });
    };
    // Whether a script has added up a column as its total's formula does.
    const isSumAbove = (sheet, at, formula, headingRow) => {
      const [column, last] = placeOf(at);
      if (typeof sheet[at]?.v !== "number" || !/^SUM\([A-Z$]+\d+:[A-Z$]+\d+\)$/.test(formula)) return false;
      let sum = 0;
      for (let row = headingRow + 1; row < last; row++) if (typeof sheet[column + row]?.v === "number") sum += sheet[column + row].v;
      return Math.abs(sum - sheet[at].v) < 1e-6;
    };
    // Whether what stands below a list's last row belongs to it. Sums elsewhere would count a total twice.
    const isOfList = (before, cells, headingRow, last) => {
      const rowsIn = (given) => Map.groupBy(given, ([at, cell]) => (cell?.v === undefined || cell.v === "" ? 0 : placeOf(at)[1]));
      const [old, now] = [before, cells].map((given) => new Map([...rowsIn(given)].map(([row, own]) => [row, new Map(own.map(([at, cell]) => [placeOf(at)[0], cell]))])));
      const listed = [...old].filter(([row]) => row > headingRow && row <= last).map(([, own]) => own);
      if (listed.length < 2) return false;
      const isSum = ({ f = "" } = {}) => f.includes(":") && !/\$\d+:|,/.test(f);
      if ([...old.get(last) ?? []].some(([column, cell]) => isSum(cell) && !isSum(old.get(last - 1)?.get(column)))) return false;
      const needed = [...listed[0].keys()].filter((column) => listed.every((own) => own.has(column) && own.get(column).f === undefined));
      const sums = new Map(), length = Math.max(...now.keys());
      for (let row = headingRow + 1; row <= length; row++)
        for (const [column, cell] of now.get(row) ?? []) {
          const value = valueOf(cell), sum = sums.get(column) ?? 0;
          if (row > last && (isSum(cell) || (typeof value === "number" && value !== 0 && isAlike(value, sum)))) return false;
          if (typeof value === "number") sums.set(column, sum + value);
        }
      for (let row = last + 1; row <= length; row++) if (!needed.every((column) => now.get(row)?.has(column))) return false;
      return needed.length > 0;
    };
    // Each of them takes the time that all of the workbook's cells take.
    const MAX_CHANGED_CELLS = 200000;
    // The rows that a list has more or fewer than before, from its end on, as people would add or delete them.
    const rowChangesOf = (before, cells, nameColumn, size) => {
      const [old, rows] = keysOf(before, cells, nameColumn), shorter = Math.min(old.length, rows.length);
      // Of a list that is emptied, the sums that count it need rows, and so do tables.
      const headingRow = headingRowOf(before);
      if (rows.length - 1 <= headingRow) return [];
      const deleted = [];
      let stayed = 0;
      old.forEach((key, row) => {
        if (key === rows[stayed]) stayed++;
        else if (deleted[0]?.after - deleted[0]?.count === row - 1) deleted[0].count--;
        else deleted.unshift({ after: row - 1, count: -1 });
      });
      if (stayed === rows.length && deleted.length * size < MAX_CHANGED_CELLS) return deleted;
      let [start, end] = [0, 0];
      while (start < shorter && old[start] === rows[start]) start++;
      while (end < shorter - start && old.at(-1 - end) === rows.at(-1 - end)) end++;
      const count = rows.length - old.length;
      if (end === 0 && count > 0) return isOfList(before, cells, headingRow, old.length - 1) ? [{ after: old.length - 1, count }] : [];
      // Directly below the headings, no sum would count them.
      return count === 0 ? [] : [{ after: Math.max(shorter - end - 1, count > 0 && end > 1 ? headingRow + 1 : 0), count }];
    };
    const movedCells = (cells, { after, count }) =>
      new Map([...cells].flatMap(([at, cell]) => {
        const [column, row] = placeOf(at);
        if (row <= after) return [[at, cell]];
        return row <= after - count ? [] : [[column + (row + count), cell]];
      }));
    // People tell rows apart by the column with the most different texts, such as names.
    const namesIn = (cells) => {
      const columns = new Map();
      for (const [at, { v, f }] of cells)
        if (typeof v === "string" && f === undefined) {
          const [column] = placeOf(at);
          columns.set(column, (columns.get(column) ?? new Set()).add(v));
        }
      return [...columns].reduce((one, other) => (other[1].size > one[1].size ? other : one), ["", new Set()]);
    };
    // The rows in which a name stands that no other row has.
    const rowsByName = (cells, nameColumn) => {
      const rows = new Map();
      for (const [at, cell] of cells) {
        const [column, row] = placeOf(at);
        if (column === nameColumn && typeof cell?.v === "string") rows.set(cell.v, rows.has(cell.v) ? undefined : row);
      }
      return rows;
    };
    const widthsOf = (columns) => Array.from(columns, (column) => (column ? { width: column.wch ?? column.width ?? (column.wpx && (column.wpx - 5) / 7), isHidden: column.hidden } : null));
    // Also of one that is made of another's sheets, as for each department.
    const sourceOf = (book) => sources.get(book) ?? book.SheetNames.map((name) => sources.get(book.Sheets[name])).find(Boolean);
    const headingsIn = (cells) => {
      const rows = Map.groupBy([...cells].filter(([at, cell]) => at[0] !== "!" && typeof cell?.v === "string" && cell.v !== ""), ([at]) => placeOf(at)[1]);
      // The library writes a list's headings last.
      const [, row = []] = [...rows].sort(([one], [other]) => one - other).find(([, texts]) => texts.length > 1) ?? [];
      return new Map(row.map(([at, { v }]) => [placeOf(at)[0], v]));
    };
    // Lists that a script has written anew where they were.
    const rewritten = new WeakSet();
    const followed = new WeakSet();
    // Where a script has deleted or moved a list's columns, other sheets go on counting what they counted.
    const followMoved = (book) => {
      for (const [name, old] of sources.get(book)?.sheets ?? []) {
        const sheet = book.Sheets[name];
        if (!sheet || sheet === old.sheet || followed.has(sheet)) continue;
        followed.add(sheet);
        const [before, now] = [headingsIn(old.cells), headingsIn(Object.entries(sheet))];
        const known = new Set(before.values());
        const places = [...before].map(([column, text]) => {
          const [place, other] = [...now].filter((each) => each[1] === text);
          if (place) return [column, other ? column : place[0]];
          return [column, now.has(column) && !known.has(now.get(column)) ? column : ""];
        });
        if (now.size === 0 || places.every(([column, place]) => column === place)) continue;
        for (const { sheet: own, name: at, cell } of formulasOf(book)) {
          if (own === name || cell.f !== sources.get(book).sheets.get(own)?.cells.get(at)?.f) continue;
          const names = cell.f.toLowerCase().replaceAll("''", "'");
          if (!names.includes(name.toLowerCase() + "!") && !names.includes(name.toLowerCase() + "'!")) continue;
          const formula = followColumns(cell.f, name, JSON.stringify(Object.fromEntries(places)));
          if (formula) cell.f = formula;
          else delete cell.f;
        }
        for (const area of book.Workbook?.Names ?? []) area.Ref = followColumns(String(area.Ref), name, JSON.stringify(Object.fromEntries(places))) || area.Ref;
      }
    };
    // Nothing where only the library can write what a script has made of the workbook.
    const revisionOf = (book, extension) => {
      const source = sourceOf(book), { data, isFrom1904, settings, sheets } = source ?? {};
      if (!data || (sources.has(book) && settings !== settingsOf(book))) return undefined;
      const revised = [], size = [...sheets.values()].reduce((sum, { cells }) => sum + cells.size, 0);
      const order = book.SheetNames.map((name) => ({ name, from: sources.get(book.Sheets[name])?.name ?? name }));
      if (new Set(order.map(({ from }) => from)).size < order.length) return undefined;
      // What is left out may have changed the results of the others.
      const others = [...sheets].filter(([name]) => !order.some(({ from }) => from === name));
      for (const [from, whole] of [...order.map(({ name, from }) => [from, book.Sheets[name]]), ...others.map(([name, { sheet }]) => [name, sheet])]) {
        const old = sheets.get(from);
        if (!whole) continue;
        const sheet = (old?.sheet === whole && withoutRest(whole, old.places)) || whole;
        if ((sources.get(whole)?.data ?? data) !== data) return undefined;
        settleGivenDays(sheet);
        nameTimes(sheet);
        const isShifted = sheet !== whole;
        const isReplaced = old !== undefined && (old.sheet !== whole || rewritten.has(whole));
        if (old && (isReplaced || isShifted ? !hasHeadings(sheet, old.cells) : old.parts !== wordsOf(partsOf(sheet)))) return undefined;
        const now = Object.entries(sheet).filter(([at, cell]) => at[0] !== "!" && cell);
        const cells = [], others = [], [nameColumn, names] = namesIn(old?.cells ?? []);
        const isLonger = old !== undefined && lastRowOf(now) > lastRowOf(old.cells);
        const rows = isReplaced || isShifted || isLonger ? rowChangesOf(old.cells, now, nameColumn, size) : [];
        const known = rows.reduce(movedCells, old?.cells ?? new Map());
        // Rows may also be written over others.
        const changed = isReplaced ? [] : now.filter(([at, cell]) => !isAlike(valueOf(cell), known.get(at)?.v));
        const isRewritten = isReplaced || (old && changed.some(([at, { v }]) => placeOf(at)[0] === nameColumn && names.has(v)));
        const moves = isRewritten ? movesOf(...keysOf(known, now, nameColumn)) : [], isSorted = moves.some(([from, to]) => from !== to);
        const origins = new Map(isReplaced || isSorted ? moves.map(([from, to]) => [to, from]) : []);
        const headingRow = old && headingRowOf(old.cells);
        const columns = new Set(changed.map(([at]) => placeOf(at)[0]));
        // The library writes nothing where a row has nothing, so that another one's word would stay there.
        const isLeft = (at, source) => {
          const [column, row] = placeOf(at), from = origins.get(row);
          return !isReplaced && from !== undefined && from !== row && columns.has(column) && (source === undefined || source.t === "e") && old.places.get(sheet[at]) === at && isAlike(valueOf(sheet[at]), known.get(at)?.v);
        };
        for (const at of new Set([...known.keys(), ...Object.keys(sheet)])) {
          if (at[0] === "!") continue;
          const [column, row] = placeOf(at), origin = column + origins.get(row), source = known.get(origin);
          const before = known.get(at) ?? {}, cell = (!isLeft(at, source) && sheet[at]) || {};
          if ((cell.l && before.l !== cell.l) || (cell.c && before.c !== cell.c)) return undefined;
          let value = valueOf(cell);
          if (typeof value === "number" && !Number.isFinite(value)) throw new Error(at + " of " + from + " would be " + value + ", which no cell can hold.");
          // What a formula has calculated for a row, and the script has left to it.
          const isCalculated = cell.f === undefined && source?.f !== undefined && (isAlike(value, source.v) || (source.t === "e" && value === undefined) || isSumAbove(sheet, at, source.f, headingRow));
          const isKept = isCalculated ? !isSorted : cell.f === undefined ? isAlike(value, before.v) && (before.f === undefined || isReplaced) : cell.f === before.f;
          if (isFrom1904 && SSF.is_date(cell.z ?? "") && value >= 1462 + FIRST_DAY) value -= 1462;
          const change = {
            ...(!isKept && isCalculated && { origin }),
            ...(!isKept && { content: cell.f === undefined ? { value: value ?? undefined } : { formula: String(cell.f).replace(/^=/, "") } }),
            ...(cell.z && cell.z !== before.z && { format: cell.z, isUsual: cell.z === LOCAL_DAY || named.has(cell) }),
            ...(cell.s && wordsOf(cell.s) !== before.s && { look: cell.s }),
          };
          if (Object.keys(change).length > 0) cells.push({ name: at, ...change });
          // A name that stood nowhere may be a corrected one, unless all of the list is written anew.
          if (!isKept && column === nameColumn && (isReplaced || names.has(value))) others.push(row);
        }
        const [sizes, merges, filter] = OWN_PARTS.map((part, at) => (old && wordsOf(sheet[part]) === old.own[at] ? undefined : sheet[part]));
        revised.push({
          name: from, cells, isReplaced, others, moves, rows,
          widths: (sizes || !old) && widthsOf(sizes ?? columnsOf(sheet)),
          merges: merges?.map((range) => utils.encode_range(range)),
          filter: filter?.ref,
        });
      }
      return revise(data, extension, JSON.stringify(revised), JSON.stringify(order));
    };
    // It has no word for the hours that somebody owes.
    const say = (format, value) => (value < 0 && value > -FIRST_DAY && SSF.is_date(format) ? "-" + SSF.format(format, -value) : SSF.format(format, value));
    // "1/5/26" is 1 May to most people.
    const nameDays = (sheet) => {
      // A cell's text is that from before the script has changed its value.
      for (const cell of Object.values(settleSums(sheet) ?? {}))
        if (cell?.t === "s") cell.w = cell.v;
        else if (cell?.t === "n" || cell?.t === "b") delete cell.w;
      for (const cell of cellsOf(nameTimes(sheet))) {
        const format = cell.z === LOCAL_DAY ? "yyyy-mm-dd" : readable(cell.z);
        if (cell.t === "s") continue;
        const value = daysOf(cell);
        // A day's text may be that of another one, which stood there before.
        if (cell.t !== "d" && !(value < 0) && (format === cell.z || /^\d{4}-/.test(cell.w))) continue;
        // Of a format that it can't read, the library has something to say itself.
        try { cell.w = say(format, value); } catch {}
      }
      return sheet;
    };
    // Hours are counted as parts of a day, and read as "8:30".
    class Time extends Date {
      toJSON() { return say(clockOf(+this), +this); }
      toString() { return this.toJSON(); }
      toLocaleString() { return this.toJSON(); }
      // In 1899, the clocks of many places went by the sun.
      toLocaleTimeString(...settings) { return new Date(2000, 0, 1, this.getHours(), this.getMinutes(), this.getSeconds()).toLocaleTimeString(...settings); }
      valueOf() { return (Date.UTC(this.getFullYear(), this.getMonth(), this.getDate(), this.getHours(), this.getMinutes(), this.getSeconds(), this.getMilliseconds()) - Date.UTC(1899, 11, 31)) / 86400000; }
      [Symbol.toPrimitive](kind) { return kind === "string" ? this.toString() : this.valueOf(); }
    }
    const firstDay = new Date(1900, 1, 28).getTime();
    const { json_to_sheet, sheet_add_json, sheet_to_csv, sheet_to_html, sheet_to_json } = utils;
    utils.sheet_to_csv = (sheet, settings) => sheet_to_csv(nameDays(sheet), settings);
    utils.sheet_to_html = (sheet, settings) => sheet_to_html(nameDays(sheet), settings);
    // A row says nothing of its empty cells. By the first row alone, the library would put phone numbers below "City".
    const LIST = Symbol("list");
    const noteHeadings = (sheet, rows, settings) => {
      const given = settings?.range ?? sheet["!ref"], isRow = typeof given === "number";
      const { s: start, e: end } = typeof given === "object" ? given : utils.decode_range(isRow ? sheet["!ref"] : given);
      const first = isRow ? given : start.r, cells = {};
      for (let c = start.c; c <= end.c; c++) {
        const at = utils.encode_cell({ r: first, c });
        cells[at] = sheet["!data"] ? sheet["!data"][first]?.[c] : sheet[at];
        cells[utils.encode_cell({ r: first + 1, c })] = { t: "n", v: c };
      }
      const range = { s: { r: first, c: start.c }, e: { r: first + 1, c: end.c } };
      const [row = {}] = sheet_to_json({ ...cells, "!ref": utils.encode_range(range) }, { ...settings, range, raw: true });
      const columns = Object.entries(row).sort(([, one], [, other]) => one - other);
      const headings = new Map(columns.map(([name, c]) => [name, cells[utils.encode_cell({ r: first, c })]]));
      const list = { headings, used: new Set(rows.flatMap(Object.keys)) };
      // Copies of a row have it, too.
      for (const each of rows) each[LIST] = list;
    };
    const listOf = (rows) => Array.from(rows).find((row) => row?.[LIST])?.[LIST];
    const inOrder = (rows, settings = {}) => {
      const list = settings.header ? undefined : listOf(rows);
      if (!list) return settings;
      const names = [...list.headings.keys()], places = new Map(names.map((name, at) => [name, at]));
      const keys = new Set(rows.flatMap((row) => Object.keys(row ?? {})));
      // Whoever has given the columns another order wants that one. Years always come first in a row.
      const isOrdered = (row) => {
        const own = Object.keys(row ?? {}).filter((key) => !/^\d+$/.test(key)).map((key) => places.get(key) ?? names.length);
        return own.every((place, at) => at === 0 || place >= own[at - 1]);
      };
      if (!rows.every((row) => !row?.[LIST] || isOrdered(row))) return settings;
      const isOver = settings.skipHeader && settings.origin !== undefined;
      return { ...settings, header: names.filter((name) => isOver || keys.has(name) || !list.used.has(name)) };
    };
    utils.json_to_sheet = (rows, settings) => {
      const sheet = json_to_sheet(rows, inOrder(rows, settings)), { headings } = listOf(rows) ?? {};
      // A year or day that heads a column is still one.
      if (headings && !settings?.skipHeader && !sheet["!data"])
        for (const [at, { v }] of Object.entries(sheet).filter(([name]) => /^[A-Z]+1$/.test(name)))
          if ((headings.get(v)?.t ?? "s") !== "s") sheet[at] = { ...headings.get(v) };
      return sheet;
    };
    utils.sheet_add_json = (sheet, rows, settings) => {
      const ordered = inOrder(rows, settings), old = sources.get(sheet) && sources.get(sheet).sheets.get(sources.get(sheet).name);
      if (old && !settings?.skipHeader && settings?.origin !== -1) {
        const written = sheet_add_json(null, rows, ordered), { s: start, e: end } = utils.decode_range(written["!ref"]);
        const isSame = Object.keys(written).every((at) => at[0] === "!" || placeOf(at)[1] !== start.r + 1 || sheet[at]?.v === written[at].v);
        // The library would leave a total's formula, or another row's word, in what a list writes over it.
        const isLonger = end.r + 1 > lastRowOf(old.cells), isList = listOf(rows) !== undefined;
        for (let r = isSame ? start.r + 1 : end.r + 1; r <= end.r; r++)
          for (let c = start.c; c <= end.c; c++) {
            const at = utils.encode_cell({ r, c });
            if (isLonger || (isList && !written[at] && !sheet[at]?.f)) delete sheet[at];
          }
        if (isSame && isLonger) rewritten.add(sheet);
      }
      return sheet_add_json(sheet, rows, ordered);
    };
    utils.sheet_to_json = (sheet, settings) => {
      const rows = sheet_to_json(settings?.raw === false ? nameDays(sheet) : settleSums(sheet), settings);
      if (settings?.header === undefined && rows.length > 0) noteHeadings(sheet, rows, settings);
      for (const row of rows)
        for (const key in row) if (row[key] instanceof Date && row[key].getTime() < firstDay) row[key] = new Time(row[key].getTime());
      return rows;
    };
    // It would take "1,10" for 110, "Müller" for "MÃ¼ller", and the zeros off a postcode.
    const withValues = (sheet, { cellDates }) => {
      const rows = utils.sheet_to_json(sheet, { header: 1, raw: false, defval: "", blankrows: true });
      const { s: start } = utils.decode_range(sheet["!ref"] ?? "A1");
      for (const [row, column, value, format, date] of JSON.parse(readValues(JSON.stringify(rows)))) {
        const cell = sheet[utils.encode_cell({ r: start.r + row, c: start.c + column })];
        delete cell.w;
        Object.assign(cell, date && cellDates ? { t: "d", v: new Date(Date.UTC(...date)) } : { t: "n", v: date ? days(date) : value }, { z: format });
      }
    };
    XLSX.read = (content, settings = {}) => {
      const data = content instanceof ArrayBuffer ? new Uint8Array(content) : content;
      const isText = typeof data === "string" ? settings.type === "string" : ArrayBuffer.isView(data) && data[0] !== ZIP && data[0] !== COMPOUND && !data.includes(0);
      const source = isText && typeof data !== "string" ? decode(data) : data;
      // Without their formats, the days of a workbook are numbers such as 46027 in whatever is made of it.
      if (!isText || /<(?:\w+:)?Workbook\b/.test(source.slice(0, 4096))) {
        const book = read(source, { cellNF: true, dateNF: "yyyy-mm-dd", ...settings, ...(isText && { type: "string" }) });
        const isFrom1904 = book.Workbook?.WBProps?.date1904;
        const found = settleDays(book);
        for (const name of found.SheetNames) sheetNames.add(name);
        if (data[0] === ZIP && formulasOf(found).some(({ cell }) => !cell.v)) fillIn(found, data);
        if (data[0] === ZIP) nameCells(found, data);
        if (data[0] === ZIP && !settings.dense) noteSource(found, data, isFrom1904);
        return (settings.sheets ?? settings.sheetRows) === undefined ? noteValues(found) : found;
      }
      const book = /^\s*</.test(source)
        ? read(source, { ...settings, type: "string", raw: true })
        : utils.book_new(utils.aoa_to_sheet(JSON.parse(readRows(source))), "Sheet1");
      for (const sheet of Object.values(book.Sheets)) withValues(sheet, settings);
      return book;
    };
    XLSX.readFile = (name, settings) => XLSX.read(given(name), settings);
    const widthOf = (text) => String(text).length + (String(text).match(/[\u1100-\uffef]/g) ?? []).length;
    // In columns that are too narrow, days and amounts show as "####".
    const columnsOf = (sheet) => {
      if (!sheet["!ref"]) return [];
      const range = utils.decode_range(sheet["!ref"]);
      range.s.c = 0;
      range.e.r = Math.min(range.e.r, range.s.r + 500);
      const rows = sheet_to_json(sheet, { header: 1, raw: false, defval: "", range });
      const widths = [];
      // A title by itself goes on into the cells beside it.
      for (const row of rows.filter((cells) => cells.filter((text) => text !== "").length > 1))
        row.forEach((text, at) => { widths[at] = Math.max(widths[at] ?? 8, Math.min(60, widthOf(text))); });
      return Array.from(widths, (width = 8) => ({ wch: width + 2 }));
    };
    const looksOf = (sheet) => Object.entries(sheet).flatMap(([name, cell]) => {
      const { font, fill, border, alignment } = cell?.s ?? {};
      return font || fill || border || alignment ? [{ name, look: cell.s }] : [];
    });
    // Excel knows its newer functions by other names than people do.
    const withStoredFormulas = (book, run) => {
      const cells = formulasOf(book).map(({ cell }) => cell), shown = cells.map(({ f }) => f);
      const stored = cells.length > 0 ? JSON.parse(storedFormulas(JSON.stringify(shown))) : [];
      cells.forEach((cell, at) => { cell.f = stored[at]; });
      try {
        return run();
      } finally {
        cells.forEach((cell, at) => { cell.f = shown[at]; });
      }
    };
    const OWN_TYPES = ["array", "base64", "buffer"];
    const writeAnew = (book, settings) => {
      const { bookType = "xlsx", type } = settings;
      const sheets = book.SheetNames.map((name) => nameTimes(settle(book, name)));
      if (!["xlsx", "xlsm"].includes(bookType)) {
        sheets.forEach(nameDays);
        return write(book, settings);
      }
      for (const sheet of sheets) sheet["!cols"] ??= columnsOf(sheet);
      const looks = book.SheetNames.map((name, at) => ({ name, cells: looksOf(sheets[at]) })).filter(({ cells }) => cells.length > 0);
      if (!OWN_TYPES.includes(type) || (looks.length === 0 && formulasOf(book).length === 0)) return withStoredFormulas(book, () => write(book, settings));
      const written = withStoredFormulas(book, () => write(book, { ...settings, type: "array" }));
      const bytes = revise(written, "." + bookType, JSON.stringify(looks));
      return type === "base64" ? bytes.toBase64() : bytes;
    };
    XLSX.write = (book, settings = {}) => {
      followMoved(book);
      const { bookType = "xlsx", type } = settings;
      if (!["xlsx", "xlsm"].includes(bookType) || !OWN_TYPES.includes(type)) return writeAnew(book, settings);
      const revision = revisionOf(book, "." + bookType);
      if (type === "base64") return revision?.toBase64() ?? writeAnew(book, settings);
      const written = revision ?? writeAnew(book, settings);
      // A new workbook takes no other's place, though some of its sheets are from there.
      const { data } = sources.get(book) ?? {};
      if (revision) revised.set(written, Object.keys(files).find((name) => files[name] === data || files[name].buffer === data));
      else if (book.SheetNames.some((name) => sheetNames.has(name))) revised.set(written, "");
      return written;
    };
    XLSX.writeXLSX = (book, settings) => XLSX.write(book, { ...settings, bookType: "xlsx" });
    XLSX.writeFile = (book, name, settings) => {
      out[name] = XLSX.write(book, { bookType: name.split(".").pop().toLowerCase(), ...settings, type: "array" });
    };
  }`,
} as const;
