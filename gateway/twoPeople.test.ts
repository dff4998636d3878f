/** Two people have the same record open and change different things in one part of it: both changes stand, in every register. */
import { rmSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { ScalarType, type DescField, type DescMessage } from "@bufbuild/protobuf";
import { afterAll, beforeAll, expect, it } from "vitest";
import { read_only, sealed, secret } from "#schema/api/options_pb.js";
import { ShipmentConfigSchema, type ShipmentConfigJson } from "#schema/shipment/shipment_pb.js";
import { isAlike } from "../src/core/services/bothChanged.ts";
import { collect } from "./core/collect.ts";
import { Context } from "./core/context.ts";
import type { Refusal } from "./core/errors.ts";
import { noteCommit } from "./core/once.ts";
import { optionOf } from "./core/options.ts";
import type { JsonObject } from "./core/protoJson.ts";
import { actionOf, recordField, registers, routeOf, services } from "./core/schema.ts";
import { Store } from "./core/store.ts";
import { copyOfSamples, user } from "./testData.ts";

let dataFolder = "";
let store: Store;
let ana: Context;
let bia: Context;
/**
 * Runs a route's handler directly with a person's context, so the tests need no server. A refusal
 * comes back as a rejected promise.
 */
let send: (who: Context, verb: string, path: string, body: object) => Promise<unknown>;

beforeAll(async () => {
  dataFolder = await copyOfSamples();
  // The rules are collected before the routes are imported. The import stands here and not at the
  // top because static imports run before any hook.
  await collect("rules");
  const { findRoute } = await import("./core/routes.ts");
  store = new Store(dataFolder, noteCommit);
  const { users } = new Context(store);
  const first = users.first({ match: { email: user } })!;
  // The second person is a copy of the first under another username and email, and both contexts
  // share one store and one organisation. What differs between their saves is thus who sends them,
  // when, and what they had seen.
  const second = users.create({ ...first, username: "bia", email: "bia@exemplo.com.br" }, "bia");
  [ana, bia] = [first, second].map((one) => new Context(store, { user: one, orgId: "serra-azul" })) as [
    Context,
    Context,
  ];
  send = async (who, verb, path, body) => {
    const { route, parameters } = findRoute(verb, path)!;
    return route.run(body as JsonObject, parameters, who);
  };
});
afterAll(() => {
  // The store closes before its folder goes, since it was opened on that folder.
  store.close();
  rmSync(dataFolder, { recursive: true });
});

/** What somebody may change in a part of a record: the place, and another value for it. */
type Change = [path: string[], value: unknown];

const isPart = ({ fieldKind }: DescField) => fieldKind !== "scalar" && fieldKind !== "enum";
/**
 * Places that a trial change leaves alone: fields with one of the three options, and identifiers
 * by their schema name. `id`, `org_id` and `tag_ids` match, `paid` does not.
 */
const isFixed = (field: DescField) =>
  [read_only, secret, sealed].some((option) => optionOf(field, option)) || /(^|_)ids?$/.test(field.name);

/**
 * Gives a value of the field's kind that differs from the present one. An enum takes its first
 * name with a number other than zero that is not the present one, or undefined if there is none.
 * Digits stay digits, so "120" becomes "1207", while "Ana" becomes "Ana novo"; 3 becomes 4, and an
 * absent number becomes 1.
 */
function otherValue(field: DescField, now: unknown): unknown {
  if (field.fieldKind === "enum") return field.enum.values.find(({ number, name }) => number && name !== now)?.name;
  if (field.scalar === ScalarType.BOOL) return !now;
  if (field.scalar === ScalarType.STRING)
    return /^\d+$/.test(String(now)) ? `${String(now)}7` : `${String(now ?? "")} novo`;
  return Number(now ?? 0) + 1;
}

/**
 * Walks a message depth first and returns one change for each plain field it reaches, with the
 * path in JSON names. Of a list of messages it follows row 0, and lists of plain values give
 * nothing.
 */
function changesIn(desc: DescMessage, part: JsonObject = {}, path: string[] = []): Change[] {
  // The limit on depth ends the walk in messages that contain themselves; a path has at most five
  // names. Google's own types, such as Timestamp, have a JSON form of their own and are not walked
  // field by field.
  if (path.length > 4 || desc.typeName.startsWith("google.")) return [];
  return desc.fields.flatMap((field): Change[] => {
    if (isFixed(field)) return [];
    const [place, now] = [[...path, field.jsonName], part[field.jsonName]];
    if (!isPart(field)) return [[place, otherValue(field, now)]];
    if (field.fieldKind === "message") return changesIn(field.message, now as JsonObject, place);
    return field.message ? changesIn(field.message, (now as JsonObject[] | undefined)?.[0], [...place, "0"]) : [];
  });
}

/**
 * Works out the value for the same place again from a later reading. Once a trial save has gone
 * through, the page already holds the trial's value, and sending that again would change nothing.
 */
const otherValueOf = (desc: DescMessage, path: string[], now: JsonObject) =>
  changesIn(desc, now).find(([place]) => place.join() === path.join())![1];

/**
 * Changes within one field of a record, with paths that start inside that field. A map of messages
 * gives one change for each key, so that two changes fall on two entries. A list of messages gives
 * changes that all fall on its first row, the hardest case to join. An empty map or an empty list
 * of messages gives none.
 */
function changesOf(field: DescField, now: unknown): Change[] {
  if (field.fieldKind === "message") return changesIn(field.message, now as JsonObject);
  if (field.fieldKind === "map")
    return Object.entries((now ?? {}) as JsonObject).flatMap(([key, value]): Change[] =>
      field.mapKind === "message"
        ? changesIn(field.message, value as JsonObject, [key]).slice(0, 1)
        : field.mapKind === "scalar"
          ? [[[key], otherValue(field, value)]]
          : [],
    );
  if (field.fieldKind !== "list") return [];
  const [row] = (now ?? []) as JsonObject[];
  if (field.listKind === "message") return row ? changesIn(field.message, row, ["0"]) : [];
  if (field.listKind === "enum") return [];
  // Two different values, so that each person adds one of their own and both can be looked for
  // afterwards.
  const added = field.scalar === ScalarType.STRING ? ["um", "outro"] : [11, 12];
  return added.map((value) => [["+"], value]);
}

/**
 * Returns a copy with the value at the path replaced: `{a: {b: 1}}` with path a, b and value 2
 * gives `{a: {b: 2}}`. The objects along the path are copied and the input stays as it was, which
 * matters because both people start from the same reading.
 */
function withChange(value: unknown, [[name, ...rest], next]: Change): unknown {
  if (name === undefined) return next;
  // "+" is no name but stands for the end of a list; an absent list begins empty.
  if (name === "+") return [...((value as unknown[] | undefined) ?? []), next];
  // A list must be copied as a list: spread into an object, its rows would become members named
  // "0", "1" and so on.
  const copy = (Array.isArray(value) ? [...value] : { ...(value as object) }) as JsonObject;
  return Object.assign(copy, { [name]: withChange(copy[name], [rest, next]) });
}

/**
 * Looks at the changed place alone. An added value may stand anywhere in the list, since joining
 * two additions fixes no order. A path that leads nowhere gives undefined instead of an error.
 */
const holds = (value: unknown, [path, next]: Change): boolean =>
  path[0] === "+"
    ? ((value ?? []) as unknown[]).includes(next)
    : isAlike(
        path.reduce((part, name) => (part as JsonObject | undefined)?.[name], value),
        next,
      );

/**
 * Together these bound the work to 32 trial saves for a field, four records with eight changes
 * each.
 */
const RECORDS_TO_TRY = 4;
const CHANGES_TO_TRY = 8;

it("keeps what two people change in one part of a record, or tells the second", async () => {
  // A field ends in `lost` if a change is gone without a word, or if the second save is refused
  // for another reason than CHANGED_MEANWHILE. A field for which no record takes two changes ends
  // in none of the three.
  const [joined, refused, lost] = [[], [], []] as [string[], string[], string[]];
  for (const [service, { record, shared }] of registers) {
    const method = service.methods.find((one) => actionOf(one, record) === "update");
    if (!method || shared) continue;
    const { verb, path, portal, partner } = routeOf(method);
    if (portal || partner) continue;
    const records = ana.records(record);
    const samples = records.list({ limit: 40 }) as JsonObject[];
    const parameter = recordField(method.input, record)?.jsonName ?? "";
    for (const field of record.fields.filter((one) => isPart(one) && !isFixed(one))) {
      const name = field.jsonName;
      const save = async (who: Context, seen: JsonObject, change: Change) => {
        // Times tell who saved after whom.
        await pause(2);
        // Sends the whole field as this person saw it, with one place changed. The body uses JSON
        // names, but the mask takes the field's schema name.
        const changed = { ...seen, [name]: withChange(seen[name], change) };
        const body = { id: seen.id, [parameter]: changed, updateMask: { paths: [field.name] } };
        return send(who, verb, path.replace("{id}", String(seen.id)), body);
      };
      /** Two changes that the register takes from one person alone. */
      const possible = async (id: string): Promise<Change[]> => {
        const taken: Change[] = [];
        for (const change of changesOf(field, (records.get(id) as JsonObject)[name]).slice(0, CHANGES_TO_TRY)) {
          const before = records.get(id) as JsonObject;
          // Acceptance is not enough: the record is read again, because a register may take a save
          // and still keep another value at that place.
          const isDone = await save(ana, before, change).then(
            () => holds((records.get(id) as JsonObject)[name], change),
            () => false,
          );
          if (isDone) taken.push(change);
          await pause(2);
          // Puts the record back whether or not the trial went through, so that each change is
          // tried from the same state and the real saves start from it too.
          records.update(id, before as never);
          if (taken.length === 2) break;
        }
        return taken;
      };
      const isFilled = (one: JsonObject) => !isAlike(one[name], undefined);
      // Filled records come first, because an empty list of messages or an empty map offers
      // nothing to change.
      const tried = [...samples.filter(isFilled), ...samples.filter((one) => !isFilled(one))].slice(0, RECORDS_TO_TRY);
      for (const { id } of tried as { id: string }[]) {
        const [first, second] = await possible(id);
        if (!second) continue;
        // Read once and used for both saves: when the second person saves, this reading is already
        // out of date. That is the situation under test.
        const seen = records.get(id) as JsonObject;
        await save(ana, seen, first!);
        // The second refusal is caught and sorted below; one of the first save would fail the
        // test, as that change was taken in the trial.
        const refusal = await save(bia, seen, second).then(
          () => undefined,
          (error: Refusal) => error,
        );
        const now = (records.get(id) as JsonObject)[name];
        const what = `${record.typeName}.${name}`;
        if (refusal?.code === "CHANGED_MEANWHILE") refused.push(what);
        else if (refusal) lost.push(`${what}: ${refusal.message}`);
        else (holds(now, first!) && holds(now, second) ? joined : lost).push(what);
        // One record with two possible changes settles the field.
        break;
      }
    }
  }
  expect(lost).toEqual([]);
  // Both changed one row of a list in which nothing tells rows apart. Who adds a list gives its rows an id.
  expect(refused).toEqual([
    "ecommerce.Ecommerce.benefitItems",
    "person.Person.tags",
    "produto.Produto.localizacoes",
    "salestarget.Goal.rewards",
    "serial.Serial.components",
    "agenda.schedule.Schedule.availability",
    "ai.agent.Agent.knowledgeSources",
    "marketing.segment.Segment.criteria",
    "supportcenter.automation.Automation.conditions",
    "supportcenter.automation.Automation.replyBranches",
    "supportcenter.visitor.Visitor.sessionPages",
  ]);
  // Fields without two possible changes are skipped silently, so this floor keeps the test from
  // passing with little tried.
  expect(joined.length).toBeGreaterThan(110);
}, 120_000);

const times = ["fields", "basicFields", "updatedAt", "reading"];
const isTimeless = ({ fields }: DescMessage) => !fields.some(({ jsonName }) => times.includes(jsonName));
/** Pages name the changed field where nothing tells when they read the rest. */
const maskOf = ({ fields }: DescMessage, [[name]]: Change) => ({
  updateMask: { paths: fields.filter(({ jsonName }) => jsonName === name).map((field) => field.name) },
});

it("keeps what two people change on one page of settings", async () => {
  const kept: string[] = [];
  for (const service of services) {
    for (const method of service.methods.filter(({ name }) => /^(Set|Save|Update)(\w*Config)?$/.test(name))) {
      // Pairs a saving method with its reading one by the rest of the name: `SaveConfig` goes with
      // `GetConfig`.
      const reading = service.methods.find(({ name }) => name === method.name.replace(/^(Set|Save|Update)/, "Get"));
      const { jsonName: member = "", message } =
        method.input.fields.find((field) => field.fieldKind === "message") ?? {};
      // Pages save the assistant's settings with those of the company.
      const isSettings = message && message !== registers.get(service)?.record && message.name !== "ChatConfig";
      // The reading method must answer with a member of the same name, since `read` unwraps it and
      // `save` wraps it again.
      if (!isSettings || !reading?.output.fields.some(({ jsonName }) => jsonName === member)) continue;
      const read = async () =>
        ((await send(ana, "GET", routeOf(reading).path, {})) as JsonObject)[member] as JsonObject;
      const save = async (who: Context, seen: JsonObject, change: Change) => {
        await pause(2);
        const body = { [member]: withChange(seen, change), ...(isTimeless(message) && maskOf(message, change)) };
        return send(who, routeOf(method).verb, routeOf(method).path, body);
      };
      const taken: Change[] = [];
      for (const change of changesIn(message, await read())) {
        const isDone = await save(ana, await read(), change).then(
          async () => holds(await read(), change),
          () => false,
        );
        // Trials are not undone here, so the change to send later gets a fresh value: a number
        // that was 3 became 4 in the trial and is kept as a change to 5.
        if (isDone) taken.push([change[0], otherValueOf(message, change[0], await read())]);
        if (taken.length === 2) break;
      }
      // A list that is the whole page has no two fields.
      if (!taken[1]) continue;
      const seen = await read();
      await save(ana, seen, taken[0]!);
      await save(bia, seen, taken[1]!);
      const now = await read();
      // The service's name stands on both sides so that a failure tells which page it was.
      expect([method.parent.typeName, ...taken.map((change) => holds(now, change))]).toEqual([
        method.parent.typeName,
        true,
        true,
      ]);
      kept.push(message.name);
    }
  }
  // The exact list also fails when a page drops out of the loop above.
  expect(kept.sort()).toEqual(["Config", "CrmConfig", "OrgGroup", "ShipmentConfig", "SupportConfig"]);
});

it("keeps what two people enter at once in settings that nobody had saved before", async () => {
  // With every stored configuration removed, neither save has an earlier state to be compared
  // with.
  for (const { id } of ana.records(ShipmentConfigSchema).list()) ana.records(ShipmentConfigSchema).remove(id!);
  const save = (who: Context, config: ShipmentConfigJson) => send(who, "PUT", "/shipment-config", { config });
  await save(ana, { requireSignature: true, templateEmailFailed: "Não deu", slaLongHaulDays: 3 });
  // False and the empty text are what an untouched form holds, so they must not wipe out the first
  // person's entries. Both entered a number of days, and there the later 5 replaces 3.
  await save(bia, { requireSignature: false, templateEmailFailed: "", slaLongHaulDays: 5 });
  const [kept] = ana.records(ShipmentConfigSchema).list();
  expect(kept).toMatchObject({ requireSignature: true, templateEmailFailed: "Não deu", slaLongHaulDays: 5 });
});

it("knows of every record with parts when it was changed last", () => {
  const timeless = [...registers]
    .filter(
      ([service, { record, shared }]) => !shared && service.methods.some((one) => actionOf(one, record) === "update"),
    )
    .map(([, { record }]) => record)
    .filter(({ fields }) => fields.some((field) => isPart(field) && !field.message?.typeName.startsWith("google.")))
    .filter(isTimeless)
    .map(({ typeName }) => typeName);
  // Imports write the table of NCM codes.
  expect(timeless).toEqual(["Ncm"]);
});
