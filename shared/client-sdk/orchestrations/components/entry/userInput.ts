/*
 * Declares the entry step that collects a start form, and works out the schema of what the form
 * passes on. One table gives each field type a parser name; the value types, the schema of the
 * hidden `fields` port and the validation all rest on it, and it is also exposed through
 * `inputValues`. Each configured field with a string `name` becomes a property under the trimmed
 * name.
 */
import { isString, recordsIn } from "../../../validation/values.ts";
import { inferSchemaFromSample, type OrchestrationValueSchema, type ValueType } from "../../valueSchemas.ts";
import { dataOutput, hidden, textOutput, type OrchestrationComponent } from "../component.ts";

/** The types of a start form's fields, and how their values are read from text. */
const types = {
  string: { parser: "TEXT" },
  textarea: { parser: "TEXT" },
  select: { parser: "TEXT" },
  date: { parser: "DATE" },
  datetime: { parser: "DATE_TIME" },
  integer: { parser: "INTEGER" },
  number: { parser: "DECIMAL" },
  boolean: { parser: "BOOLEAN" },
  member: { parser: "UUID" },
  members: { parser: "UNIQUE_UUID_ARRAY_OR_JSON" },
  attachment: { parser: "REFERENCE_ARRAY_OR_JSON" },
} as const;

/**
 * `Object.hasOwn` keeps inherited names out: `toString` would pass an `in` test and then have no
 * parser.
 */
const isFieldType = (type: unknown): type is keyof typeof types =>
  isString(type) && Object.hasOwn(types, type);

/**
 * Only the shape of this sample counts; it describes a member given as an object.
 */
const memberProfile = inferSchemaFromSample({
  actorId: "",
  displayName: "",
  status: "",
  employeeNumber: null,
  organization: null,
  directSupervisor: null,
  avatar: null,
});

/**
 * Parsers missing here, such as TEXT, DATE and UUID, give strings.
 */
const valueTypes = new Map<string, ValueType>([
  ["INTEGER", "number"],
  ["DECIMAL", "number"],
  ["BOOLEAN", "boolean"],
  ["REFERENCE_ARRAY_OR_JSON", "array"],
  ["UNIQUE_UUID_ARRAY_OR_JSON", "array"],
]);

/** What later nodes get of a field. */
export function userInputValueType({ type, memberOutput }: Record<string, unknown>): ValueType {
  // An unknown type counts as text, so the port can still be described while the configuration is
  // faulty.
  const parser = isFieldType(type) ? types[type].parser : "TEXT";
  // This has to come before the lookup, where UUID has no entry and would give a string.
  if (parser === "UUID" && memberOutput === "object-v1") return "object";
  return valueTypes.get(parser) ?? "string";
}

function valueSchema(field: Record<string, unknown>): OrchestrationValueSchema {
  const type = userInputValueType(field);
  const member = field["memberOutput"] === "object-v1" ? memberProfile : { type: "string" as const };
  // A single member uses the member schema itself, `members` uses it for the items: with
  // `memberOutput` set to `object-v1` that is an array of profiles, otherwise an array of strings.
  if (field["type"] === "member") return member;
  return field["type"] === "members" ? { type, items: member } : { type };
}

const fieldsOf = (configuration: Record<string, unknown>) => recordsIn(configuration["fields"]);

export const userInput: OrchestrationComponent = {
  key: "native.user-input",
  name: "用户输入",
  description: "在流程启动时收集用户输入和附件。",
  category: "流程入口",
  glyph: "入",
  role: "entry",
  inputs: [],
  outputs: [
    textOutput("out"),
    hidden(
      dataOutput("fields", (configuration) => ({
        type: "object",
        properties: Object.fromEntries(
          fieldsOf(configuration).flatMap((field) =>
            isString(field["name"]) ? [[field["name"].trim(), valueSchema(field)]] : [],
          ),
        ),
      })),
    ),
    hidden(dataOutput("files", { type: "array" })),
  ],
  fields: {
    input_value: { type: "string", default: "" },
    fields: {
      type: "array",
      default: [],
      uniqueBy: "name",
      items: { type: "object", required: ["name", "type"] },
    },
    acceptFiles: { type: "boolean", default: false },
    showInput: { type: "boolean", default: true },
    inputRequired: { type: "boolean", default: true },
    filesRequired: { type: "boolean" },
  },
  // An absent `type` passes, but null is reported like an unknown name.
  validate: (configuration) =>
    fieldsOf(configuration).every(({ type }) => type === undefined || isFieldType(type))
      ? []
      : [{ path: "fields", code: "FIELD_TYPE_UNKNOWN" }],
  inputValues: { types },
};
