/*
 * Runs the timeline's routes against a real store in a temporary folder, with members who differ
 * only in their permissions. One test goes through a single story in order: a deal and a note
 * appear, each member reads what he may, forged changes are refused, and an activity is completed
 * and reopened. Later steps reuse the people and entries of earlier ones, so their order matters.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { PipelineSchema } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import type { TimelineEventJson } from "#schema/crm_timeline/crm_timeline_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import { createDeal } from "./shared/deals.ts";
import "./activities.rules.ts";
import "./timeline.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-timeline-"));
const store = new Store(folder);
/**
 * Loaded after the static imports above, so the rule files have run by the time the routes are.
 */
const { findRoute } = await import("../../core/routes.ts");
// The store is closed before its folder is removed, so that no file in it is still open.
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

it("shows notes with the right to the person, and word of deals only to those who may see deals", async () => {
  const system = new Context(store, { orgId: "loja" });
  system.records(PersonSchema).create({ name: "Bia" }, "bia");
  system.records(PipelineSchema).create({ name: "Vendas", stages: [{ id: "a", name: "Contato" }] }, "vendas");
  // Group and user share the name as their id. The permission list becomes an object of empty
  // entries, such as `{ "crm.deal.consulta": {} }`.
  const member = (name: string, permissions: string[]) => {
    system
      .records(UserGroupSchema)
      .create({ name, permissions: Object.fromEntries(permissions.map((key) => [key, {}])) }, name);
    return new Context(store, {
      orgId: "loja",
      user: system.users.create({ name, orgs: { loja: { groupId: name, status: "USER_STATUS_ACTIVE" } } }, name),
    });
  };
  const person = ["cadastros.pessoa.consulta", "cadastros.pessoa.cria"];
  const seller = member("vendas", [...person, "crm.deal.consulta"]);
  const cashier = member("caixa", person);
  // Runs the route's handler directly, without a server. A path that has no route fails the test
  // at the destructuring.
  const call = async <T>(context: Context, verb: string, path: string, body: object = {}): Promise<T> => {
    const { route, parameters } = findRoute(verb, path)!;
    return (await route.run(body as JsonObject, parameters, context)) as T;
  };
  // Made through the shared function, not a route; the entry "Oportunidade criada" comes from the
  // follower in the timeline rules.
  createDeal(seller, { title: "Reforma sigilosa", dealData: { personId: "bia" } });
  await call(seller, "POST", "/crm/timeline", { timelineEvent: { personId: "bia", title: "Prefere manhãs" } });
  const seen = async (context: Context) =>
    (await call<{ timelineEventList: TimelineEventJson[] }>(context, "POST", "/crm/timeline/list", { personId: "bia" }))
      .timelineEventList;
  const all = await seen(seller);
  // Sorted by title, since both entries may bear the same millisecond and their order is not what
  // is tested.
  expect(all.map(({ title }) => title).toSorted()).toEqual(["Oportunidade criada", "Prefere manhãs"]);
  expect((await seen(cashier)).map(({ title }) => title)).toEqual(["Prefere manhãs"]);
  await expect(
    call(cashier, "GET", `/crm/timeline/${all.find(({ referenceId }) => referenceId)!.id}`),
  ).rejects.toThrow();

  // Nobody writes, changes or deletes what the system tells of a deal.
  const told = all.find(({ referenceId }) => referenceId)!;
  const forged = { ...told, eventType: "CLOSED", title: "Oportunidade ganha" };
  // The POST fails on the type CLOSED, the other two because the stored entry is not a note,
  // although this seller caused it himself.
  for (const [verb, path] of [
    ["POST", "/crm/timeline"],
    ["PUT", `/crm/timeline/${told.id}`],
    ["DELETE", `/crm/timeline/${told.id}`],
  ] as const)
    await expect(call(seller, verb, path, { timelineEvent: forged })).rejects.toThrow();
  const note = all.find(({ referenceId }) => !referenceId)!;
  // Here the author is right and the stored entry is a note, so only the check of the new type can
  // refuse.
  await expect(call(seller, "PUT", `/crm/timeline/${note.id}`, { timelineEvent: forged })).rejects.toThrow();
  expect(await seen(seller)).toEqual(all);

  const sold = member("atividades", [...person, "crm.activity.consulta", "crm.activity.cria", "crm.activity.altera"]);
  const { activity } = await call<{ activity: { id: string } }>(sold, "POST", "/crm/activities", {
    activity: { title: "Ligar", personId: "bia" },
  });
  // With `completed_at` in the mask, an undefined time clears the stored one, which reopens the
  // activity.
  const tick = (completedAt?: string) =>
    call(sold, "PUT", `/crm/activities/${activity.id}`, {
      activity: { completedAt },
      updateMask: { paths: ["completed_at"] },
    });
  const done = async () => (await seen(sold)).filter(({ origin }) => origin === "crm.activity").length;
  const counts = [await done()];
  for (const moment of [new Date().toISOString(), new Date().toISOString(), undefined]) {
    await tick(moment);
    counts.push(await done());
  }
  // None before completion, one after it, still one when completed again with another time, none
  // once reopened.
  expect(counts).toEqual([0, 1, 1, 0]);
});
