/**
 * What scripts and their libraries find around them, for an engine that has little more than the language. Nobody waits
 * for a timer: the next one is due as soon as all else is done. Numbers, dates and the order of words are worded by
 * `localize`, since the engine would write them alike in all languages, without a word of warning.
 */
export const SURROUNDINGS = String.raw`
globalThis.self = globalThis;
const files = {}, out = {};
const given = (name) => {
  if (!(name in files)) throw new Error(name + " isn't among the files that this script was given.");
  return files[name];
};
const text = (name) => decode(given(name), name);
// By its bytes, the file that a workbook is a changed copy of. Empty where it should perhaps be one.
const revised = new WeakMap();

const libraries = {
  pdf: () => PDFLib,
  Slides: () => PptxGenJS,
  docx: () => docx,
  xlsx: () => XLSX,
  zip: () => fflate,
};
for (const [name, get] of Object.entries(libraries))
  Object.defineProperty(globalThis, name, {
    configurable: true,
    get() {
      // Some call themselves so.
      delete globalThis[name];
      load(name);
      Object.defineProperty(globalThis, name, { value: get() });
      return globalThis[name];
    },
  });

const readable = (_key, value) =>
  typeof value === "bigint" || value instanceof Error ? String(value)
  : value instanceof Map || value instanceof Set ? [...value]
  : ArrayBuffer.isView(value) ? value.constructor.name + "(" + value.length + ")"
  : value;
const shown = (value) => {
  if (typeof value === "string") return value;
  try {
    return JSON.stringify(value, readable) ?? String(value);
  } catch {
    return String(value);
  }
};
const log = (...values) => print(values.map(shown).join(" "));
globalThis.console = { log, info: log, warn: log, error: log, debug: log, table: log };

const timers = new Map();
let [latest, now] = [0, 0];
globalThis.setTimeout = (run, wait, ...values) => {
  timers.set(++latest, { due: now + (Number(wait) || 0), run: () => run(...values) });
  return latest;
};
globalThis.setImmediate = (run, ...values) => setTimeout(run, 0, ...values);
globalThis.clearTimeout = globalThis.clearImmediate = (id) => void timers.delete(id);
const runTimer = () => {
  const [id, next] = [...timers].reduce((one, other) => (other[1].due < one[1].due ? other : one), [0, { due: Infinity }]);
  if (!timers.delete(id)) return false;
  now = next.due;
  next.run();
  return true;
};

const addedTo = new Set();
// What was made of milliseconds, such as "date.getTime() + 30 * 86400000", and of other dates.
const countedTimes = new Set(), copiedDates = new WeakSet();
// The library for workbooks makes each date anew of its parts. In Greenwich's own time zone, that is the same time.
let composedTime;

// A day is the same one however a script writes or reads it. Elsewhere, one given as "2026-03-01" begins with the day in
// Greenwich, and is written as its day: so lists lose their first day, or all have the one before.
{
  const { toISOString, toString } = Date.prototype;
  const isDay = (date) => date.getHours() + date.getMinutes() + date.getSeconds() + date.getMilliseconds() === 0;
  // A day that is counted on by the clock of Greenwich is an hour off, too, and so is what is counted on from such a one.
  for (const name of ["setTime", "setDate", "setMonth", "setFullYear", "setUTCDate", "setUTCMonth", "setUTCFullYear"]) {
    const set = Date.prototype[name];
    Date.prototype[name] = function (...values) {
      const isCounted = name === "setTime" || isDay(this) || countedTimes.has(this.getTime());
      const time = set.apply(this, values);
      if (isCounted) countedTimes.add(time);
      return time;
    };
  }
  Date.prototype.toISOString = function () {
    const offset = this.getTimezoneOffset();
    if (offset === 0 || !isDay(this)) return toISOString.call(this);
    const [hours, minutes] = [Math.floor(Math.abs(offset) / 60), Math.abs(offset) % 60].map((part) => String(part).padStart(2, "0"));
    return toISOString.call(new Date(this.getTime() - offset * 60000)).slice(0, -1) + (offset > 0 ? "-" : "+") + hours + ":" + minutes;
  };
  // In a letter, "Sun Mar 01 2026 00:00:00 GMT+0100" is no day.
  Date.prototype.toString = function () { return isDay(this) ? this.toISOString().slice(0, 10) : toString.call(this); };
  // "date + 30" puts the two together, and looks like a day.
  Object.defineProperty(Date.prototype, Symbol.toPrimitive, {
    value(kind) {
      if (kind === "number") return this.getTime();
      const text = this.toString();
      if (kind === "default") addedTo.add(text);
      return text;
    },
  });
  const { parse, UTC } = Date;
  Date.UTC = (...parts) => (composedTime = UTC(...parts));
  Date.parse = (text) => (/^\d{4}-\d\d-\d\d$/.test(text) ? new Date(String(text)).getTime() : parse(text));
}
globalThis.Date = new Proxy(Date, {
  construct(target, values, self) {
    const date = Reflect.construct(target, values, self);
    const isDay = values.length === 1 && typeof values[0] === "string" && /^\d{4}-\d\d-\d\d$/.test(values[0]);
    if (isDay) date.setTime(date.getTime() + date.getTimezoneOffset() * 60000);
    const isComposed = values[0] === composedTime && values[0] % 86400000 !== 0;
    if (values.length === 1 && typeof values[0] === "number" && !isComposed) countedTimes.add(values[0]);
    if (values[0] instanceof target) copiedDates.add(date);
    return date;
  },
});

const localized = (method, value, settings, other) => localize(method, value, JSON.stringify(settings), other);
Number.prototype.toLocaleString = function (...settings) { return localized("number", Number(this), settings); };
for (const method of ["toLocaleString", "toLocaleDateString", "toLocaleTimeString"])
  Date.prototype[method] = function (...settings) { return localized(method, this.getTime(), settings); };
String.prototype.localeCompare = function (other, ...settings) { return localized("compare", String(this), settings, String(other)); };
globalThis.Intl = {
  NumberFormat: function (...settings) { return { format: (value) => Number(value).toLocaleString(...settings) }; },
  DateTimeFormat: function (...settings) {
    const method = settings[1] ? "toLocaleString" : "toLocaleDateString";
    return { format: (value = Date.now()) => new Date(value)[method](...settings) };
  },
  Collator: function (...settings) { return { compare: (one, other) => String(one).localeCompare(other, ...settings) }; },
};

// Whoever gives a picture's place seldom knows its proportions. Of a PNG or JPEG picture; others are as they are given.
const proportionsOf = (bytes) => {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes[0] === 0x89 && bytes.length > 24) return view.getUint32(20) / view.getUint32(16);
  if (bytes[0] !== 0xff) return undefined;
  for (let at = 2; at + 9 < bytes.length; at += 2 + view.getUint16(at + 2))
    if (bytes[at + 1] >= 0xc0 && bytes[at + 1] < 0xd0 && ![0xc4, 0xc8, 0xcc].includes(bytes[at + 1])) {
      const [height, width] = [view.getUint16(at + 5), view.getUint16(at + 7)];
      return turnOf(bytes) > 4 ? width / height : height / width;
    }
};
// Phones store a photo as their lens has seen it, and beside it which way is up. No office program and no PDF heeds that.
const turnOf = (bytes) => {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  for (let at = 2; at + 18 < bytes.length && bytes[at] === 0xff && bytes[at + 1] !== 0xda; at += 2 + view.getUint16(at + 2)) {
    if (bytes[at + 1] !== 0xe1 || view.getUint32(at + 4) !== 0x45786966) continue;
    const start = at + 10, isLittle = bytes[start] === 0x49, end = Math.min(bytes.length, at + 2 + view.getUint16(at + 2)) - 12;
    for (let entry = start + view.getUint32(start + 4, isLittle) + 2; entry <= end; entry += 12)
      if (view.getUint16(entry, isLittle) === 0x0112) return view.getUint16(entry + 8, isLittle);
  }
  return 1;
};
const isTurned = (bytes) => ArrayBuffer.isView(bytes) && bytes[0] === 0xff && turnOf(bytes) > 1;
// As long as a page can show it: in full length, many photos would take minutes.
const upright = (bytes) => jpeg(bytes, 3000).catch(() => bytes);
const fitInto = (width, height, bytes) => {
  const proportions = proportionsOf(bytes) || height / width, stretch = (proportions * width) / height;
  // What nearly fills a slide is to fill it.
  if (Math.abs(stretch - 1) < 0.05) return [width, height];
  return stretch > 1 ? [height / proportions, height] : [width, width * proportions];
};

const contentOf = (name, value) => {
  if (typeof value === "string") return value;
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  if (Array.isArray(value) && value.every(Number.isInteger)) return Uint8Array.from(value);
  throw new TypeError("out[" + JSON.stringify(name) + "] is neither text nor bytes" + (value instanceof Promise ? ": await it." : "."));
};
`;
