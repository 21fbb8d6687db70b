/*
 * Runs the to-do centre end to end on a test workspace: an application is created over the API,
 * items are posted to the ingress route with its bearer credential, and the outcome is read back
 * from member lists, logs and error codes. Notices and stored application data are read straight
 * from the database. Every test begins with its own start(), and a push finds its member by phone
 * number, so setPhone has to come before any item can be accepted.
 */
import type { UnifiedTodoApplicationInput } from "@corvane/client-sdk/externalTodos/centre.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";

const application: UnifiedTodoApplicationInput = {
  systemCode: "CRM",
  systemName: "Customers",
  mappingRule: "PHONE",
  providerType: "GENERIC_PUSH",
  enabled: true,
};

async function start() {
  const started = await startTestWorkspace();
  const { plane, client, scope, addMember } = started;
  const apiOf = (member = scope) => workspaceApi(client, { ...member, bearer: member.accessToken });
  const [api, member] = [apiOf(), addMember("MEMBER")];
  const created = await api.createUnifiedTodoApplicationV1(application);
  // Goes by plain fetch because this route takes the application's credential, not a member's
  // token. The default stays the credential from creation even after a rotation, which is how the
  // old one gets tried.
  const push = async (items: readonly object[], credential = created.credential) => {
    const response = await fetch(`${plane.baseUrl()}/v1/unified-todos/push`, {
      method: "POST",
      headers: { authorization: `Bearer ${credential}` },
      body: JSON.stringify({ items }),
    });
    return { status: response.status, result: (await response.json()) as unknown };
  };
  const setPhone = (by: typeof scope, of: typeof scope, phoneNumber: string) => {
    // Read anew on each call, since the version becomes the tag of the change and an earlier one
    // would be out of date.
    const version = plane.sql.get`SELECT version FROM memberships WHERE actor_id = ${of.actorId}`?.[
      "version"
    ];
    const change = { phoneNumber, gender: "UNSPECIFIED" } as never;
    const tag = `"${version as number}"`;
    // The token is that of the one who enters the number, the ids are those of the member who gets
    // it; the second test depends on keeping the two apart.
    return client.changeWorkspaceMemberExternalIdentifiersV1(
      of.workspaceId,
      of.actorId,
      tag,
      change,
      by.accessToken,
    );
  };
  const titles = async (of: typeof scope) =>
    (await apiOf(of).listExternalTodosV1("ALL", "", "", 1, 10, "true", "", "")).items.map(
      ({ title }) => title,
    );
  return { ...started, api, member, created, push, setPhone, titles };
}

/**
 * Written without country code or spaces, while the first test stores +86 138 0000 0000: both
 * forms have to lead to the same member.
 */
const todo = { userId: "13800000000", flowId: "7", title: "Call Ann", status: "PENDING" };

test("a push that comes twice gives one to-do, and what can't be taken is named", async () => {
  const { plane, scope, member, api, created, push, setPhone, titles, wait } = await start();
  await setPhone(scope, member, "+86 138 0000 0000");
  const other = { ...todo, flowId: "6", title: "Call Al" };
  const invalid = { ...todo, detailUrl: "javascript:alert(1)" };
  // The index is the place in the pushed list: 0 and 1 are taken, 2 has an unknown number, 3 a
  // refused address. Bad items don't fail the request, so the status stays 200.
  expect(await push([other, todo, { ...todo, userId: "1" }, invalid])).toEqual({
    status: 200,
    result: {
      accepted: 2,
      rejected: [
        { index: 2, code: "UNIFIED_TODO_MEMBER_NOT_FOUND" },
        { index: 3, code: "UNIFIED_TODO_ITEM_INVALID" },
      ],
    },
  });
  wait(1000);
  await push([todo]);
  expect(await titles(member)).toEqual(["Call Ann", "Call Al"]);
  // The first ones came with the system; from then on they are news until they are done.
  await push([{ ...todo, flowId: "8", title: "Call Ben" }]);
  // A function, so that each expectation sees the table as it is by then.
  const notices = () => plane.sql.all`SELECT title, completed FROM notifications`;
  // The array has to match in length too, so this also shows that Ann and Al raised no notice.
  expect(notices()).toMatchObject([{ title: "Call Ben", completed: 0 }]);
  await push([{ ...todo, flowId: "8", title: "Call Ben", status: "COMPLETED", version: 1 }]);
  expect(notices()).toMatchObject([{ completed: 1 }]);
  // The system asks for it once more, as when a request was sent back and comes again.
  wait(1000);
  const again = { ...todo, flowId: "8", title: "Call Ben", version: 2 };
  // The first round reopens the to-do and adds a second notice; the second brings the same version
  // 2 and must not add a third.
  for (let time = 0; time < 2; time += 1) await push([again]);
  expect(notices()).toMatchObject([{ completed: 1 }, { title: "Call Ben", completed: 0 }]);
  const { items } = await api.listUnifiedTodoIngressLogsV1(1, 10);
  // Six pushes, newest first: the five later ones were taken whole, and the very first, with two
  // of four items refused, comes last.
  expect(items.map(({ result }) => result)).toEqual([
    ...Array.from({ length: 5 }, () => "ACCEPTED"),
    "PARTIAL",
  ]);
  expect(items[0]).not.toHaveProperty("payload");
  await api.deleteUnifiedTodoApplicationV1(created.id, `"${created.version}"`);
  // Deleting the application completes the notice that was still open and keeps both rows.
  expect(notices()).toMatchObject([{ completed: 1 }, { completed: 1 }]);
});

test("nobody gets a colleague's to-dos by entering their phone number", async () => {
  const { scope, member, push, setPhone, titles } = await start();
  // Entered by the member for themselves, the number doesn't count, and the push below is accepted
  // for nobody.
  await setPhone(member, member, todo.userId);
  expect(await push([todo])).toMatchObject({ result: { accepted: 0 } });
  await setPhone(scope, scope, todo.userId);
  expect(await push([todo])).toMatchObject({ result: { accepted: 1 } });
  expect([await titles(scope), await titles(member)]).toEqual([["Call Ann"], []]);
});

test("a credential is shown once and ends with its rotation; the OAuth secret stays with its client", async () => {
  const { plane, api, created, push } = await start();
  expect(JSON.stringify(plane.sql.all`SELECT data FROM todo_applications`)).not.toContain(created.credential);
  const { credential } = await api.rotateUnifiedTodoCredentialV1(created.id);
  expect(await push([todo])).toMatchObject({ status: 401 });
  expect(await push([todo], credential)).toMatchObject({ status: 200 });

  const kelt = {
    ...application,
    systemCode: "KELT",
    providerType: "OSTREL_KELT",
    pcBaseUrl: "https://kelt.example",
  } as const;
  const client = { oauthClientId: "corvane", oauthClientSecret: "secret" };
  const { id, version } = await api.createUnifiedTodoApplicationV1({ ...kelt, ...client });
  // The client id is the same and the secret is empty, so the stored secret has to survive.
  const kept = await api.updateUnifiedTodoApplicationV1(id, `"${version}"`, {
    ...kelt,
    ...client,
    oauthClientSecret: "",
  });
  expect(await api.getUnifiedTodoOAuthCredentialV1(id)).toEqual({
    clientId: "corvane",
    clientSecret: "secret",
  });
  // Takes the version from the update before, as the first one no longer fits. Here the empty
  // client id removes the secret as well.
  await api.updateUnifiedTodoApplicationV1(id, `"${kept.version}"`, {
    ...kelt,
    oauthClientId: "",
    oauthClientSecret: "",
  });
  await expect(api.getUnifiedTodoOAuthCredentialV1(id)).rejects.toMatchObject({
    code: "UNIFIED_TODO_OAUTH_CREDENTIAL_NOT_CONFIGURED",
  });
});
