/**
 * What the libraries of scripts do otherwise here. Their usual ways to read and write files work, too, since models
 * know these by heart.
 */
export const ADAPTATIONS = {
  docx: String.raw`{
    const { ImageRun, Packer, patchDocument } = docx;
    docx.ImageRun = class extends ImageRun {
      constructor({ transformation, ...settings }) {
        const { width, height } = transformation ?? {};
        const [fitWidth, fitHeight] = ArrayBuffer.isView(settings.data) && width > 0 && height > 0 ? fitInto(width, height, settings.data) : [width, height];
        super({ ...settings, transformation: { ...transformation, width: Math.round(fitWidth), height: Math.round(fitHeight) } });
        if (isTurned(settings.data)) turning.push(upright(settings.data).then((data) => void (this.imageData.data = data)));
      }
    };
    const { pack } = Packer, turning = [];
    Packer.pack = async (...given) => (await Promise.all(turning), pack.apply(Packer, given));
    Packer.toBuffer = async (...given) => new Uint8Array(await Packer.toArrayBuffer(...given));
    // The pictures of a letterhead, packed anew for each letter, would take most of the time.
    docx.patchDocument = async ({ data, patches, ...settings }) => {
      await Promise.all(turning);
      const usesPictures = !ArrayBuffer.isView(data) || Object.values(patches).some(({ type }) => type === docx.PatchType.DRAWING);
      const patched = await patchDocument({ ...settings, patches, data: usesPictures ? data : await withoutPictures(data), outputType: "uint8array" });
      return usesPictures ? patched : withPictures(patched, data);
    };
  }`,
  pdf: String.raw`{
    const { decodePDFRawStream, EncryptedPDFError, PDFArray, PDFBool, PDFContext, PDFDict, PDFDocument, PDFDropdown, PDFForm, PDFName, PDFOptionList, PDFPage, PDFPageLeaf, PDFPageTree, PDFRawStream, PDFRef, PDFStream, PDFTextField, StandardFontEmbedder, toUint8Array } = PDFLib;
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
    // Where a form leaves the size of an entry to the program, it would get one that fills its box, and the next entry the same.
    const SIZE = /[\d.]+(?=\s+Tf)/, USUAL_SIZE = 12;
    for (const { prototype } of [PDFDropdown, PDFTextField]) {
      const { updateWidgetAppearance } = prototype;
      prototype.updateWidgetAppearance = function (widget, ...settings) {
        const owners = [widget, this.acroField], before = owners.map((owner) => owner.getDefaultAppearance() ?? "");
        const update = () => updateWidgetAppearance.call(this, widget, ...settings);
        const resize = (size) => owners.forEach((owner, at) => {
          const now = owner.getDefaultAppearance() ?? "";
          if (now !== before[at]) owner.setDefaultAppearance(now.replace(SIZE, size));
        });
        const sizeIn = (looks) => looks.map((look) => SIZE.exec(look)?.[0]).find(Boolean) ?? 0;
        update();
        if (sizeIn(before) > 0) return;
        if (this.isMultiline?.() && sizeIn(owners.map((owner) => owner.getDefaultAppearance() ?? "")) > USUAL_SIZE) {
          resize(USUAL_SIZE);
          update();
        }
        resize(0);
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
    const { copyPages, embedJpg, embedPages, insertPage, removePage, save } = PDFDocument.prototype;
    // By how the phone was held. To make each photo anew would take minutes where there are many.
    const TURNS = [, , "-1 0 0 1 1 0", "-1 0 0 -1 1 1", "1 0 0 -1 0 1", "0 -1 -1 0 1 1", "0 -1 1 0 0 1", "0 1 1 0 0 0", "0 1 -1 0 1 0"];
    PDFDocument.prototype.embedJpg = async function (given) {
      const picture = await embedJpg.call(this, given), turn = turnOf(toUint8Array(given)), { embedder, height, width } = picture;
      if (!TURNS[turn]) return picture;
      const embedIntoContext = async (context, reference) => {
        const Photo = await embedder.embedIntoContext(context);
        const form = { Type: "XObject", Subtype: "Form", BBox: [0, 0, 1, 1], Resources: { XObject: { Photo } } };
        context.assign(reference, context.stream(TURNS[turn] + " cm /Photo Do", form));
      };
      return Object.assign(picture, { embedder: { embedIntoContext } }, turn > 4 && { width: height, height: width });
    };
    const takenOut = new WeakMap();
    for (const [name, bring] of Object.entries({ copyPages, embedPages }))
      PDFDocument.prototype[name] = function (...given) {
        takenOut.set(this, takenOut.get(this) ?? []);
        return bring.apply(this, given);
      };
    PDFDocument.prototype.removePage = function (index) {
      takenOut.set(this, [...(takenOut.get(this) ?? []), this.getPages()[index]?.node]);
      return removePage.call(this, index);
    };
    // A page that a script moves is taken out first, and would be missing then.
    PDFDocument.prototype.insertPage = function (index, page) {
      if (page?.doc === this) this.context.assign(page.ref, page.node);
      return insertPage.call(this, index, page);
    };
    // A form lists its fields, with what somebody has entered, also those of pages that are gone.
    const entriesOf = (document, nodes) => {
      const { context } = document;
      const partOf = (object, name) => object instanceof PDFDict ? object.get(PDFName.of(name)) : undefined;
      const listOf = (object, name) => {
        const list = context.lookup(partOf(object, name));
        return list instanceof PDFArray ? list.asArray() : [];
      };
      const annotationsOf = (node) => listOf(node, "Annots");
      const left = new Set(document.getPages().flatMap(({ node }) => annotationsOf(node)));
      const gone = new Set(nodes.flatMap(annotationsOf).filter((part) => part instanceof PDFRef && !left.has(part)));
      for (const part of gone) {
        const parent = partOf(context.lookup(part), "Parent");
        if (!(parent instanceof PDFRef) || gone.has(parent)) continue;
        const parts = listOf(context.lookup(parent), "Kids");
        if (parts.length > 0 && parts.every((each) => gone.has(each))) gone.add(parent);
      }
      return gone;
    };
    const streamsOf = (page, content = page.Contents()) => (content instanceof PDFArray ? content.asArray().map((part) => page.context.lookup(part)) : content ? [content] : []);
    const { drawRectangle } = PDFPage.prototype;
    let isWarned = false;
    PDFPage.prototype.drawRectangle = function (settings = {}) {
      const hides = (settings.color || !settings.borderColor) && (settings.opacity ?? 1) === 1 && !settings.blendMode;
      if (hides && !isWarned && streamsOf(this.node).some((stream) => stream instanceof PDFRawStream)) {
        isWarned = true;
        print("What lies under a rectangle stays in the PDF, and can be copied out of it. To black something out, draw the rectangle on a new page that shows a picture of the old one: embedJpg(await jpeg(bytes, 2000, page)).");
      }
      return drawRectangle.call(this, settings);
    };
    // Programs such as LibreOffice list on each page what any page of the file shows.
    const RESOURCES = PDFName.of("Resources");
    /** Older forms and fonts name what their page lists. */
    const borrowersIn = (part) => {
      const dict = part instanceof PDFStream ? part.dict : part;
      if (!(dict instanceof PDFDict) || dict.has(RESOURCES)) return [];
      const kind = String(dict.get(PDFName.of("Subtype")));
      if (kind === "/Form") return [part];
      return kind === "/Type3" ? dict.lookup(PDFName.of("CharProcs"), PDFDict).keys().map((name) => dict.lookup(PDFName.of("CharProcs")).lookup(name)) : [];
    };
    const namesIn = (stream) => {
      const isPacked = stream instanceof PDFRawStream && String(stream.dict.lookup(PDFName.of("Filter"))) === "/FlateDecode" && !stream.dict.has(PDFName.of("DecodeParms"));
      const bytes = isPacked ? stream.contents : stream instanceof PDFRawStream ? decodePDFRawStream(stream).decode() : stream.getUnencodedContents();
      return JSON.parse(pdfNames(bytes, isPacked)).map((name) => PDFName.of(name));
    };
    // No content names them, but all of its colours go by them.
    const COLOURS = ["DefaultGray", "DefaultRGB", "DefaultCMYK"].map((name) => PDFName.of(name));
    /** What content shows of these lists; all of them where it can't be read. */
    const shownBy = (streams, lists) => {
      try {
        const names = new Set([...COLOURS, ...streams.flatMap(namesIn)]);
        for (const name of names)
          for (const own of lists.flatMap((list) => borrowersIn(list.lookup(name))).flatMap(namesIn)) names.add(own);
        return lists.flatMap((list) => [...names].flatMap((name) => list.get(name) ?? []));
      } catch {
        return lists;
      }
    };
    // The bookmarks of a page tell what stood on it. Those below one that goes take its place.
    const keepBookmarks = (context, reference, shown, seen = new Set()) => {
      const [A, COUNT, D, DEST, FIRST, LAST, NEXT, PARENT, PREV] = ["A", "Count", "D", "Dest", "First", "Last", "Next", "Parent", "Prev"].map((name) => PDFName.of(name));
      const parent = context.lookup(reference), items = [], kept = [];
      if (!(parent instanceof PDFDict)) return kept;
      for (let next = parent.get(FIRST); next instanceof PDFRef && !seen.has(next); next = context.lookup(next)?.get(NEXT)) {
        seen.add(next);
        items.push(next);
      }
      for (const item of items) {
        const own = keepBookmarks(context, item, shown, seen), dict = context.lookup(item);
        const action = dict?.lookup(A), target = dict?.lookup(DEST) ?? (action instanceof PDFDict ? action.lookup(D) : undefined);
        const page = target instanceof PDFArray ? target.get(0) : undefined;
        kept.push(...(page instanceof PDFRef && !shown.has(context.lookup(page)) ? own : [item]));
      }
      if (kept.length === items.length && kept.every((item, at) => item === items[at])) return kept;
      const link = (dict, name, value) => (value ? dict.set(name, value) : dict.delete(name));
      link(parent, FIRST, kept[0]);
      link(parent, LAST, kept.at(-1));
      const isClosed = parent.lookup(COUNT)?.asNumber() < 0;
      link(parent, COUNT, kept.length > 0 && context.obj(isClosed ? -kept.length : kept.length));
      for (const [at, item] of kept.entries()) {
        const dict = context.lookup(item);
        dict.set(PARENT, reference);
        link(dict, PREV, kept[at - 1]);
        link(dict, NEXT, kept[at + 1]);
      }
      return kept;
    };
    // What pages that were taken out have shown would stay in the file, and so would all to which a copied page has links.
    const { enumerateIndirectObjects } = PDFContext.prototype;
    PDFDocument.prototype.save = async function (settings) {
      const { context } = this;
      context.enumerateIndirectObjects = () => {
        const all = enumerateIndirectObjects.call(context);
        const shown = new Set(this.getPages().map(({ node }) => node));
        const others = new Set(all.flatMap(([reference, object]) => (object instanceof PDFPageLeaf && !shown.has(object) ? reference : [])));
        const gone = entriesOf(this, [...(takenOut.get(this) ?? []), ...[...others].map((reference) => context.lookup(reference))].filter((node) => node && !shown.has(node)));
        if (takenOut.has(this)) keepBookmarks(context, this.catalog.get(PDFName.of("Outlines")), shown);
        const used = new Set(), listing = new Set();
        const partsOf = (object) => {
          const dict = object instanceof PDFStream ? object.dict : object;
          if (dict instanceof PDFArray) return dict.asArray();
          if (!(dict instanceof PDFDict)) return [];
          const isPage = dict instanceof PDFPageLeaf;
          if (!takenOut.has(this) || !(isPage || dict !== object || dict instanceof PDFPageTree)) return dict.values();
          // What a page inherits is listed above it.
          const resources = isPage ? dict.Resources() : dict === object ? undefined : context.lookup(dict.get(RESOURCES));
          const given = resources?.values() ?? [];
          for (const part of [dict.get(RESOURCES), ...given]) if (part instanceof PDFRef) listing.add(part);
          const lists = given.map((list) => context.lookup(list)).filter((list) => list instanceof PDFDict);
          const streams = isPage ? streamsOf(dict) : [object];
          const others = dict.entries().flatMap(([name, part]) => (name === RESOURCES ? [] : part));
          return lists.length > 0 ? [...others, ...shownBy(streams, lists)] : others;
        };
        const rest = Object.values(context.trailerInfo);
        while (rest.length > 0) {
          const object = rest.pop();
          if (object instanceof PDFRef) {
            if (used.has(object) || others.has(object) || gone.has(object)) continue;
            used.add(object);
            rest.push(context.lookup(object));
          } else if (gone.size > 0 && object instanceof PDFArray && object.asArray().some((part) => gone.has(part))) {
            for (let at = object.size(); at-- > 0; ) if (gone.has(object.get(at))) object.remove(at);
            rest.push(object);
          } else for (const part of partsOf(object)) rest.push(part);
        }
        return all.filter(([reference]) => used.has(reference) || listing.has(reference));
      };
      try {
        return await save.call(this, settings);
      } finally {
        delete context.enumerateIndirectObjects;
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
        const bytes = turned.get(this.path) ?? given(this.path);
        Promise.resolve(isTurned(bytes) ? upright(bytes) : bytes).then((shown) => {
          this.response = { path: this.path, bytes: shown };
          this.onload();
        });
      }
    };
    globalThis.FileReader = class {
      readAsDataURL({ path, bytes }) { this.result = "data:image/" + path.split(".").pop().toLowerCase() + ";base64," + bytes.toBase64(); this.onloadend(); }
    };
    const turned = new Map();
    const fitted = (settings) => {
      const { path, data, x = 0, y = 0, w, h, sizing } = settings, [, base64] = /;base64,(.*)$/s.exec(data ?? "") ?? [];
      const bytes = base64 ? Uint8Array.fromBase64(base64) : files[path];
      if (base64 && isTurned(bytes)) {
        const name = "turned" + turned.size + ".jpg";
        turned.set(name, bytes);
        settings = { ...settings, data: undefined, path: name };
      }
      if (!bytes || ![x, y, w, h].every((each) => typeof each === "number")) return settings;
      const [width, height] = fitInto(w, h, bytes);
      return { ...settings, w: width, h: height, ...(!sizing && { x: x + (w - width) / 2, y: y + (h - height) / 2 }) };
    };
    globalThis.PptxGenJS = class extends Plain {
      addSlide(...given) {
        const slide = super.addSlide(...given), { addImage } = slide;
        slide.addImage = (settings) => addImage.call(slide, fitted(settings));
        return slide;
      }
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
        // What a script has read since, it writes back, too.
        const source = sources.get(book.Sheets[sheet]), old = source?.sheets.get(source.name).cells.get(name);
        if (old?.formula !== undefined) Object.assign(old, { value, earlier: [...(old.earlier ?? []).slice(-9), old.value] });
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
    const DAY = 86400000;
    const isSummer = (date) => date.getTimezoneOffset() < Math.max(...[0, 6].map((month) => new Date(date.getFullYear(), month).getTimezoneOffset()));
    // Whoever adds days as milliseconds is an hour off once the clocks have changed. Where a sheet has other times, it may be one, too.
    const settleHours = (sheet) => {
      const hasTime = (cell) => daysOf(cell) > FIRST_DAY && Math.abs(daysOf(cell) - Math.round(daysOf(cell))) > 1e-6;
      const isGiven = ({ t, v, z }) => (t === "d" ? !stored.has(v) && new Date(v).getHours() > 0 : t === "n" && z === LOCAL_DAY);
      const found = allCells(sheet).filter((cell) => cell?.t && isGiven(cell) && hasTime(cell));
      const [winter, summer] = [0, 6].map((month) => new Date(2026, month).getTimezoneOffset());
      if (found.length === 0 || winter === summer) return;
      const dayNear = (time, isCertain) => {
        const day = Math.round(time / DAY) * DAY, given = new Date(time);
        const local = new Date(given.getUTCFullYear(), given.getUTCMonth(), given.getUTCDate(), given.getUTCHours());
        return Math.abs(time - day) === 3600000 && (isCertain || (countedTimes.has(local.getTime()) && time < day !== isSummer(local))) ? day : undefined;
      };
      const days = found.map(({ t, v }) =>
        t === "d" ? dayNear(v - v.getTimezoneOffset() * 60000) ?? dayNear(v.getTime(), copiedDates.has(v)) : dayNear(Math.round((v - 25569) * 86400) * 1000),
      );
      const others = cellsOf(sheet).filter((cell) => !found.includes(cell) && /[dn]/.test(cell.t) && SSF.is_date(cell.z) && daysOf(cell) > FIRST_DAY);
      if (days.includes(undefined) || others.length === 0 || others.some(hasTime)) return;
      found.forEach((cell, at) => {
        cell.v = cell.t === "d" ? new Date(days[at]) : days[at] / DAY + 25569;
        delete cell.w;
      });
    };
    // Invoices may have such numbers, too, and new ones are as long.
    const DATE_SUM = /^\d{4}-\d\d-\d{3,}$/, numberLengths = new Set();
    const noteNumbers = (book) => {
      for (const cell of Object.values(book.Sheets ?? {}).flatMap(allCells)) if (cell?.t === "s" && DATE_SUM.test(cell.v)) numberLengths.add(cell.v.length);
      return book;
    };
    const settleGivenDays = (sheet) => {
      for (const cell of Object.values(sheet ?? {})) {
        if (cell?.t === "s" && addedTo.size > 0 && DATE_SUM.test(cell.v) && !numberLengths.has(cell.v.length) && addedTo.has(cell.v.slice(0, 10)))
          throw new Error(cell.v + " is a Date and a number: date.setDate(date.getDate() + 30) adds days.");
        const day = cell?.t === "d" && cell.v;
        if (day) cell.z ??= LOCAL_DAY;
        if (!(day instanceof Date) || stored.has(day) || day % 86400000 === 0) continue;
        if (day.getHours() + day.getMinutes() + day.getSeconds() + day.getMilliseconds() === 0) cell.v = new Date(Date.UTC(day.getFullYear(), day.getMonth(), day.getDate()));
      }
      settleHours(sheet);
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
        const cells = Object.entries(sheet).flatMap(([at, cell]) => (at[0] === "!" ? [] : [[at, { ...cell, ...contentOf(cell, isFrom1904), notes: notesOf(cell) }]]));
        return [name, { sheet, range: rangeOf(sheet), parts: wordsOf(partsOf(sheet)), own: OWN_PARTS.map((part) => wordsOf(sheet[part])), cells: new Map(cells), places: new Map(Object.entries(sheet).map(([at, cell]) => [cell, at])) }];
      });
      const source = { data, isFrom1904, names: [...book.SheetNames], settings: settingsOf(book), sheets: new Map(sheets) };
      sources.set(book, source);
      for (const [name, { sheet }] of sheets) sources.set(sheet, { ...source, name });
      return book;
    };
    const isAlike = (one, other) => one === other || (typeof one === "number" && typeof other === "number" && Math.abs(one - other) < 1e-9);
    const contentOf = (cell, isFrom1904) => {
      const given = valueOf(cell), value = isFrom1904 && SSF.is_date(cell.z ?? "") && given >= 1462 + FIRST_DAY ? given - 1462 : given;
      return { value: value === "" || value === null ? undefined : value, formula: cell.f === undefined ? undefined : String(cell.f).replace(/^=/, ""), isError: cell.t === "e" };
    };
    const notesOf = ({ l, c }) => (l || c) && wordsOf([l, c]);
    const rangeOf = (sheet) => utils.decode_range(sheet["!ref"] ?? "A1");
    const isWithin = ({ s, e }, { r, c }) => r >= s.r && r <= e.r && c >= s.c && c <= e.c;
    // Whoever deletes the last rows may only have the sheet end above them.
    const cellsWithin = (sheet, old) => {
      const range = rangeOf(sheet);
      return Object.entries(sheet).filter(([at, cell]) => {
        if (at[0] === "!" || !cell) return false;
        const place = utils.decode_cell(at);
        return isWithin(range, place) || !old || !isWithin(old.range, place);
      });
    };
    const widthsOf = (columns) => Array.from(columns, (column) => (column ? { width: column.wch ?? column.width ?? (column.wpx && (column.wpx - 5) / 7), isHidden: column.hidden } : null));
    // Also of one that is made of another's sheets, as for each department.
    const sourceOf = (book) => sources.get(book) ?? book.SheetNames.map((name) => sources.get(book.Sheets[name])).find(Boolean);
    const placeOf = (at) => [at.replace(/\d/g, ""), Number(at.replace(/\D/g, ""))];
    // What a script has made of a workbook, as cells that stand below the headings below which they stood.
    const changesIn = (book, isForLibrary) => {
      const source = sourceOf(book), { data, isFrom1904, settings, sheets } = source ?? {};
      if (!data || (!isForLibrary && sources.has(book) && settings !== settingsOf(book))) return undefined;
      const order = book.SheetNames.map((name) => ({ name, from: sources.get(book.Sheets[name])?.name ?? name }));
      if (new Set(order.map(({ from }) => from)).size < order.length) return undefined;
      // What is left out may have changed the results of the others.
      const others = [...sheets].filter(([name]) => !order.some(({ from }) => from === name));
      const revised = [], columns = new Map();
      for (const [from, sheet, name = from] of [...order.map(({ name, from }) => [from, book.Sheets[name], name]), ...others.map(([name, { sheet }]) => [name, sheet])]) {
        if (!sheet) continue;
        const old = sheets.get(from);
        if ((sources.get(sheet)?.data ?? data) !== data) return undefined;
        settleGivenDays(sheet);
        nameTimes(sheet);
        const isReplaced = old !== undefined && old.sheet !== sheet;
        if (old && !isReplaced && !isForLibrary && old.parts !== wordsOf(partsOf(sheet))) return undefined;
        let cells = cellsWithin(sheet, old).map(([at, cell]) => {
          const content = contentOf(cell, isFrom1904), place = old?.places.get(cell);
          if (typeof content.value === "number" && !Number.isFinite(content.value)) throw new Error(at + " of " + from + " would be " + content.value + ", which no cell can hold.");
          const was = place === at && old.cells.get(at), isSame = was && content.formula === was.formula && (was.formula !== undefined || isAlike(content.value, was.value));
          const isLeft = isSame && cell.z === was.z && wordsOf([cell.s, notesOf(cell)]) === wordsOf([was.s, was.notes]);
          return [at, { ...content, format: cell.z, isUsual: cell.z === LOCAL_DAY || named.has(cell), look: cell.s, notes: isForLibrary ? undefined : notesOf(cell), isLeft, isFixed: place !== undefined && cell.f === undefined && old.cells.get(place)?.formula !== undefined }];
        });
        const before = old && [...old.cells].map(([at, { value, earlier, shown, formula, isError, z, s, notes }]) => [at, { value, earlier, shown, formula, isError, format: z, look: s, notes }]);
        const places = isReplaced ? JSON.parse(placesOf(JSON.stringify(before), JSON.stringify(cells))) : null, gone = [];
        if (places && !isForLibrary) return undefined;
        if (places) {
          // New columns stand behind all others for the time being.
          let last = Math.max(...Object.keys(places).map(utils.decode_col), old.range.e.c);
          const kept = new Map(Object.entries(places).map(([column, place]) => [place, column]));
          for (const column of new Set(cells.map(([at]) => placeOf(at)[0]))) if (!kept.has(column)) kept.set(column, utils.encode_col(++last));
          for (const [column, place] of Object.entries(places)) if (place === "") gone.push(utils.decode_col(column) + 1);
          cells = cells.map(([at, cell]) => [kept.get(placeOf(at)[0]) + placeOf(at)[1], cell]);
          columns.set(name, Object.fromEntries([...kept].map(([place, column]) => [column, place]).concat(gone.map((column) => [utils.encode_col(column - 1), ""]))));
        }
        const [sizes, merges, filter] = OWN_PARTS.map((part, at) => (old && wordsOf(sheet[part]) === old.own[at] ? undefined : sheet[part]));
        revised.push({
          name: from, isReplaced, cells, before, gone,
          widths: (sizes || !old) && widthsOf(sizes ?? columnsOf(sheet)),
          merges: merges?.map((range) => utils.encode_range(range)),
          filter: filter?.ref,
        });
      }
      return { data, columns, revised: JSON.stringify(revised), order: JSON.stringify(order) };
    };
    // Nothing where only the library can write what a script has made of the workbook.
    const revisionOf = (book, extension) => {
      const changes = changesIn(book, false);
      return changes && reviseSheets(changes.data, extension, changes.revised, changes.order);
    };
    // What the library writes counts the same cells, too.
    const followed = (book) => {
      const changes = sources.has(book) ? changesIn(book, true) : undefined;
      const revision = changes && reviseSheets(changes.data, ".xlsx", changes.revised, changes.order);
      if (!revision) return book;
      const made = settleDays(read(revision, { cellNF: true, dateNF: "yyyy-mm-dd" }));
      nameCells(made, revision);
      const follow = (formula, own) => [...changes.columns].reduce((text, [name, places]) => text && followColumns(text, own, name, JSON.stringify(places)), formula);
      const Sheets = {};
      for (const name of book.SheetNames) {
        const sheet = book.Sheets[name], places = changes.columns.get(name) ?? {};
        Sheets[name] = Object.fromEntries(Object.entries(sheet).filter(([at]) => at[0] === "!"));
        for (const [at, cell] of Object.entries(made.Sheets[name])) {
          const [column, row] = at[0] === "!" ? [] : placeOf(at), place = places[column] ?? column;
          if (!place) continue;
          const { c, l, s, z = cell.z } = sheet[place + row] ?? {}, f = cell.f && follow(cell.f, name);
          Sheets[name][place + row] = { ...cell, z, ...(c && { c }), ...(l && { l }), ...(s && { s }), f: f || undefined };
        }
      }
      const [old] = JSON.parse(sources.get(book).settings);
      const Names = book.Workbook?.Names?.map((area) => {
        const isLeft = old?.some(({ Name, Ref }) => Name === area.Name && Ref === area.Ref);
        const { Ref } = (isLeft && made.Workbook?.Names?.find(({ Name, Sheet }) => Name === area.Name && Sheet === area.Sheet)) || area;
        return { ...area, Ref: follow(String(Ref), "") || Ref };
      });
      return { ...book, Sheets, Workbook: { ...book.Workbook, ...(Names && { Names }) } };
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
    // Whoever reads amounts and days as texts writes them back as texts, and no sum would count them.
    const noteTexts = (sheet) => {
      const source = sources.get(sheet), old = source?.sheets.get(source.name).cells;
      for (const [at, cell] of old ?? [])
        if (sheet[at] && !["s", "e"].includes(sheet[at].t)) cell.shown = [utils.format_cell(sheet[at]).trim(), contentOf(sheet[at], source.isFrom1904).value];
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
    // The library calls a column "__EMPTY" that has no heading.
    const leaveUnnamed = (sheet, headings, row) => {
      for (const [name, heading] of headings ?? [])
        if (/^__EMPTY(?:_\d+)?$/.test(name) && heading?.v !== name)
          for (const at of Object.keys(sheet)) if (at[0] !== "!" && sheet[at]?.v === name && placeOf(at)[1] === row) delete sheet[at];
    };
    utils.json_to_sheet = (rows, settings) => {
      const sheet = json_to_sheet(rows, inOrder(rows, settings)), { headings } = listOf(rows) ?? {};
      if (!settings?.skipHeader) leaveUnnamed(sheet, headings, 1);
      // A year or day that heads a column is still one.
      if (headings && !settings?.skipHeader && !sheet["!data"])
        for (const [at, { v }] of Object.entries(sheet).filter(([name]) => /^[A-Z]+1$/.test(name)))
          if ((headings.get(v)?.t ?? "s") !== "s") sheet[at] = { ...headings.get(v) };
      return sheet;
    };
    utils.sheet_add_json = (sheet, rows, settings) => {
      const ordered = inOrder(rows, settings);
      // The library would leave a formula, or another row's word, in what a list writes over it.
      if (sources.has(sheet) && settings?.origin !== -1) {
        const written = sheet_add_json(null, rows, ordered), cells = Object.keys(written).filter((at) => at[0] !== "!");
        const columns = listOf(rows) ? new Set(cells.map((at) => placeOf(at)[0])) : [];
        for (const row of new Set(cells.map((at) => placeOf(at)[1]))) for (const column of columns) delete sheet[column + row];
        for (const at of cells) delete sheet[at];
      }
      const written = sheet_add_json(sheet, rows, ordered), { origin = 0 } = settings ?? {};
      const first = typeof origin === "number" ? origin : typeof origin === "string" ? utils.decode_cell(origin).r : origin.r;
      if (!settings?.skipHeader && first >= 0) leaveUnnamed(written, listOf(rows)?.headings, first + 1);
      return written;
    };
    utils.sheet_to_json = (sheet, settings) => {
      const rows = sheet_to_json(settings?.raw === false ? nameDays(sheet) : settleSums(sheet), settings);
      if (settings?.raw === false) noteTexts(sheet);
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
        const found = noteNumbers(settleDays(book));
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
      return noteNumbers(book);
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
    const withFormulas = (book, change, run) => {
      const cells = formulasOf(book).map(({ cell }) => cell), shown = cells.map(({ f }) => f);
      const stored = cells.length > 0 ? change(shown) : [];
      cells.forEach((cell, at) => { cell.f = stored[at]; });
      try {
        return run();
      } finally {
        cells.forEach((cell, at) => { cell.f = shown[at]; });
      }
    };
    // Excel knows its newer functions by other names than people do.
    const withStoredFormulas = (book, run) => withFormulas(book, (shown) => JSON.parse(storedFormulas(JSON.stringify(shown))), run);
    const OWN_TYPES = ["array", "base64", "buffer"];
    const writeAnew = (given, settings) => {
      const book = followed(given);
      const { bookType = "xlsx", type } = settings;
      const sheets = book.SheetNames.map((name) => nameTimes(settle(book, name)));
      if (!["xlsx", "xlsm"].includes(bookType)) {
        sheets.forEach(nameDays);
        // In OpenDocument files, it garbles what names another sheet.
        return withFormulas(book, (shown) => shown.map((formula) => (bookType === "ods" && formula.includes("!") ? undefined : formula)), () => write(book, settings));
      }
      for (const sheet of sheets) sheet["!cols"] ??= columnsOf(sheet);
      const looks = book.SheetNames.map((name, at) => ({ name, cells: looksOf(sheets[at]) })).filter(({ cells }) => cells.length > 0);
      if (!OWN_TYPES.includes(type) || (looks.length === 0 && formulasOf(book).length === 0)) return withStoredFormulas(book, () => write(book, settings));
      const written = withStoredFormulas(book, () => write(book, { ...settings, type: "array" }));
      const bytes = revise(written, "." + bookType, JSON.stringify(looks));
      return type === "base64" ? bytes.toBase64() : bytes;
    };
    XLSX.write = (book, settings = {}) => {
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
