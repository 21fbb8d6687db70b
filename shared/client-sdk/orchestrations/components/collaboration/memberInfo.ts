import type { ValueRecord } from "../../../validation/values.ts";
import type { OrchestrationValueSchema } from "../../valueSchemas.ts";
import {
  anyInput,
  dataOutput,
  errorMode,
  errorOutput,
  hidden,
  textOutput,
  type OrchestrationComponent,
} from "../component.ts";

const text: OrchestrationValueSchema = { type: "string" };
const organization: OrchestrationValueSchema = { type: "object", properties: { id: text, name: text } };
const directSupervisor: OrchestrationValueSchema = {
  type: "object",
  properties: { actorId: text, displayName: text },
};
const avatar: OrchestrationValueSchema = { type: "object", properties: { objectId: text, preset: text } };

const profile = (configuration: ValueRecord): OrchestrationValueSchema => ({
  type: "object",
  properties: {
    actorId: text,
    displayName: text,
    status: text,
    employeeNumber: text,
    ...(configuration["returnOrganization"] !== false && { organization }),
    ...(configuration["returnSupervisor"] !== false && { directSupervisor }),
    ...(configuration["returnAvatar"] === true && { avatar }),
  },
});

export const memberInfo: OrchestrationComponent = {
  key: "native.member-info",
  name: "成员查询",
  description: "查询工作区成员的资料、部门和直属上级。",
  category: "数据获取",
  glyph: "查",
  role: "step",
  inputs: anyInput,
  outputs: [
    dataOutput("out", profile),
    hidden(textOutput("actorId")),
    hidden(textOutput("displayName")),
    hidden(textOutput("status")),
    hidden(textOutput("employeeNumber")),
    {
      ...hidden(dataOutput("organization", organization)),
      when: { field: "returnOrganization", in: [true] },
    },
    {
      ...hidden(dataOutput("directSupervisor", directSupervisor)),
      when: { field: "returnSupervisor", in: [true] },
    },
    { ...hidden(dataOutput("avatar", avatar)), when: { field: "returnAvatar", in: [true] } },
    errorOutput,
  ],
  fields: {
    member_id: { type: "string", default: "", mandatory: true, resource: "member" },
    returnOrganization: { type: "boolean", default: true },
    returnSupervisor: { type: "boolean", default: true },
    returnAvatar: { type: "boolean", default: false },
    errorMode,
  },
};
