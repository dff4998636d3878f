/*
 * Runs the training calls through their routes against a real store in a temporary folder, without
 * a server. An owner with full rights and a cashier without any show what the permissions change.
 * The tests share that store, so answers given in one remain for the next. Lessons and videos are
 * the real ones, so the checks also cover the data files.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { GetByOrgResponseJson, GetReportResponseJson } from "#schema/training/training_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import { BASE_MODULE, trainingModules } from "../../../src/modules/training/shared/modules.ts";
import { lessonModules } from "./lessons.ts";
import "./training.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-training-"));
/**
 * Loaded after the static imports, when the `rule` calls of training.rules.ts have already run.
 */
const { findRoute } = await import("../../core/routes.ts");
let store: Store;
let owner: Context, cashier: Context;

beforeAll(() => {
  store = new Store(folder);
  // This context has no user, since it creates the groups and users that the others need.
  const system = new Context(store, { orgId: "loja" });
  system.records(UserGroupSchema).create({ name: "Donos", administrator: true }, "donos");
  system.records(UserGroupSchema).create({ name: "Caixas" }, "caixas");
  // The id doubles as the name. The group belongs to the user's entry for "loja", so he has none
  // in another company.
  const add = (id: string, groupId: string) => {
    const orgs = { loja: { orgId: "loja", groupId, groupName: groupId, status: "USER_STATUS_ACTIVE" as const } };
    return new Context(store, { orgId: "loja", user: system.users.create({ name: id, orgs }, id) });
  };
  // Zeca is added before Ana, so the report's order by name differs from the order of creation.
  owner = add("Zeca", "donos");
  cashier = add("Ana", "caixas");
});
afterAll(() => {
  store.close();
  // The folder has contents by now, and without `recursive` the removal would throw.
  rmSync(folder, { recursive: true });
});

/**
 * An unknown path gives no route and fails here at the destructuring.
 */
async function call<T = JsonObject>(context: Context, verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, context)) as T;
}
const load = (context: Context, ...orgModules: string[]) =>
  call<GetByOrgResponseJson>(context, "POST", "/training/by-org", { orgModules });
const answer = (context: Context, trainingProgress: object) =>
  call(context, "POST", "/training/progress", { trainingProgress });

it("has lessons for all that the client asks for, and shows each video with its lesson", () => {
  // Both sides are sorted, so only the set of codes matters. A module added on one side alone
  // fails the test.
  expect(lessonModules.map(({ code }) => code).toSorted()).toEqual(
    [BASE_MODULE, ...Object.keys(trainingModules)].sort(),
  );
  // The default empty array drops lessons without a video.
  const videos = lessonModules.flatMap(({ lessons }) => lessons.flatMap(({ videoUrl = [] }) => videoUrl));
  // The path is relative to the working directory, so the tests must start at the project's root.
  // A file in the folder that matches no lesson id fails the comparison.
  expect(videos.map((address) => address.replace("/aulas/", "")).sort()).toEqual(readdirSync("public/aulas").sort());
});

it("offers the lessons of the company's modules that lead to open doors", async () => {
  const codes = ({ modules }: GetByOrgResponseJson) => modules!.map(({ moduleCode }) => moduleCode);
  expect(codes(await load(owner, "inicio", "empresa"))).toEqual(["inicio", "empresa"]);
  // Ana's group grants nothing, so "empresa" loses both its lessons and disappears.
  expect(codes(await load(cashier, "inicio", "empresa"))).toEqual(["inicio"]);
});

it("counts what is completed or skipped, and tells the company what was not understood", async () => {
  // The ids come from the answer, so the test follows the order of the lessons in the data.
  const lessons = (await load(cashier, "inicio")).modules![0].steps!.map(({ step }) => step!.id!);
  await answer(cashier, { stepId: lessons[0], status: "COMPLETED" });
  await answer(cashier, { stepId: lessons[1], status: "SKIPPED" });
  await answer(cashier, { stepId: lessons[2], status: "NOT_UNDERSTOOD", feedback: " Onde fica a estrela? " });
  const { modules, percentage } = await load(cashier, "inicio");
  expect(modules![0].steps!.map(({ userStatus }) => userStatus).slice(0, 3)).toEqual([
    "COMPLETED",
    "SKIPPED",
    "NOT_UNDERSTOOD",
  ]);
  // With the four lessons of "inicio" this is 50: the one not understood stays out.
  expect(percentage).toBe((2 / lessons.length) * 100);

  // A function, because the report is read again after the next answer.
  const report = () => call<GetReportResponseJson>(owner, "GET", "/training/report");
  expect((await report()).users).toMatchObject([
    { name: "Ana", completed: 1, skipped: 1, total: lessons.length, doubts: [{ feedback: "Onde fica a estrela?" }] },
    { name: "Zeca", completed: 0, percentage: 0, doubts: [] },
  ]);

  // What was written in another company is not read here.
  await answer(new Context(store, { ...cashier.caller, orgId: "filial" }), {
    stepId: lessons[2],
    status: "NOT_UNDERSTOOD",
    feedback: "segredo",
  });
  // The second answer replaced the first, as progress is kept per person. The doubt remains, but
  // its text stays with "filial".
  expect((await report()).users![0].doubts).toMatchObject([{ feedback: "" }]);
});

// The second case sends no status, which the rule reads as "PENDING" and refuses.
it.each([
  ["a lesson that does not exist", { stepId: "x", status: "COMPLETED" }],
  ["no answer", { stepId: "inicio.buscar" }],
])("refuses %s", async (_, progress) => {
  await expect(answer(cashier, progress)).rejects.toThrow();
});
