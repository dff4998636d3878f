/*
 * Checks the filters of lists by running the same queries twice, once over records in memory
 * through `applyFilter` and once over the same records in SQLite through `store.select`. The
 * records pass through `readMessage` first, and the store is filled while the file loads, before a
 * test starts. Tests only read from it, so they can run in any order. Most compare a string of
 * joined ids, such as "231", which shows both which records were found and in what order.
 */
import "./zone.ts";
import type { DescMessage } from "@bufbuild/protobuf";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, describe, expect, it } from "vitest";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { UserSchema } from "#schema/user/user_pb.js";
import { applyFilter, readList, type Query } from "./filter.ts";
import { readMessage, type JsonObject } from "./protoJson.ts";
import { Store } from "./store.ts";

// Users have every kind of field: texts, lists of messages, maps, dates, yes or no, enums.
const users = [
  {
    id: "1",
    name: "José da Conceição",
    phone: "(11) 98765-4321",
    designation: "Gerente",
    access: [
      { datetime: "2024-05-31T02:30:00Z", ip: "10" },
      { datetime: "2024-06-15T12:00:00Z", ip: "20" },
    ],
    devices: [{ id: "d1", name: "Caixa 1", current: true, lastAccess: "2024-06-01T02:59:59.500Z" }],
    orgs: { loja: { status: "USER_STATUS_ACTIVE", joinTime: "2024-05-31T03:00:00Z" } },
    securitySettings: { totpEnabled: true },
  },
  {
    id: "2",
    name: "ana lima",
    designation: "9",
    orgs: { loja: { status: "USER_STATUS_BLOCKED", joinTime: "2024-06-01T03:00:00Z" } },
  },
  { id: "3", name: "Bruno", designation: "10", address: "2024-05-31", userType: "USER_TYPE_CUSTOMER" },
].map((user) => readMessage(UserSchema, user));

/**
 * Campaigns 1 and 2 have the same name once case and accents are ignored, so sorting by name
 * leaves a tie between them. Campaign 3 leaves out number, status and time, which shows how fields
 * that nobody wrote are compared.
 */
const campaigns = [
  {
    id: "1",
    name: "Água",
    number: 9,
    status: "CAMPAIGN_STATUS_COMPLETED",
    sentAt: "2024-05-31T03:00:00Z",
    totalSent: 5,
  },
  { id: "2", name: "agua", number: 10, sentAt: "2024-06-01T02:59:59.500Z" },
  { id: "3", name: "Zebra 175/65", subject: "Água mineral" },
].map((campaign) => readMessage(CampaignSchema, campaign));

/**
 * The tag "ab" contains the tag "a", so a search for the exact value must not find order 2. Order
 * 3 has neither products nor tags, which shows what conditions on an absent list do.
 */
const orders = [
  { id: "1", tipo: "ped", produtos: [{ nome: "Café torrado" }, { nome: "Pão" }], tags: [{ value: "a" }] },
  { id: "2", tipo: "ped", produtos: [{ nome: "CAFE" }], tags: [{ value: "ab" }] },
  { id: "3", tipo: "ped" },
].map((order) => readMessage(PedidoSchema, order));

/**
 * Each run gets a folder of its own, so runs at the same time don't write into the same data file.
 */
const folder = mkdtempSync(join(tmpdir(), "orbiva-filter-"));
const store = new Store(folder);
for (const user of users) store.put(UserSchema.typeName, "loja", { id: user.id as string, data: user });
for (const campaign of campaigns)
  store.put(CampaignSchema.typeName, "loja", { id: campaign.id as string, data: campaign });
for (const order of orders) store.put(PedidoSchema.typeName, "loja", { id: order.id as string, data: order });
// The store closes before its folder is deleted, because Windows refuses to delete a database file
// that is still open.
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

type Find = (desc: DescMessage, filter: Query) => JsonObject[];

// Filters mean the same in a list in memory and in SQLite.
describe.each<[string, Find]>([
  [
    "in a list",
    (desc, filter) =>
      applyFilter(
        desc,
        { [UserSchema.typeName]: users, [PedidoSchema.typeName]: orders }[desc.typeName] ?? campaigns,
        filter,
      ),
  ],
  ["in the file", (desc, filter) => [...store.select(desc, "loja", filter)]],
])("%s", (_place, find) => {
  // Joining without a separator works because the ids here have one digit each. A record with the
  // id "10" would make the expected strings ambiguous.
  const idsOf = (desc: DescMessage, filter: Query) =>
    find(desc, filter)
      .map(({ id }) => id)
      .join("");
  const found = (filter: FilterJson) => idsOf(UserSchema, filter);
  const where = (...conditions: FilterConditionJson[]) => found({ conditions });

  // An order is found as soon as one of its products fits: "cafe,pao" finds order 1 by "Pão" and
  // order 2 by "CAFE". EQUALS compares a whole text, so "café" leaves out "Café torrado". Negation
  // applies to the order and not to each product, so only order 3, which has none, remains. An
  // empty text is contained in every product name, but order 3 has no name to hold it.
  it("texts in lists, which an index holds together", () => {
    const products = (operator: FilterConditionJson["operator"], value: string, more = {}) =>
      idsOf(PedidoSchema, {
        conditions: [{ fieldName: "produtos[*].nome", operator, value, ...more }],
        orderBy: [{ fieldName: "id" }],
      });
    expect([
      products("CONTAINS", "cafe"),
      products("EQUALS", "café"),
      products("IN", "cafe,pao"),
      products("CONTAINS", "cafe", { not: true }),
      products("CONTAINS", ""),
    ]).toEqual(["12", "2", "12", "3", "12"]);
    expect(idsOf(PedidoSchema, { conditions: [{ fieldName: "tags[*].value", operator: "IN", value: "'a'" }] })).toBe(
      "1",
    );
  });

  describe("plain fields", () => {
    // Campaign 1 was sent at 00:00 on 31 May in São Paulo and campaign 2 at 23:59:59.5 on the same
    // day, although its UTC date is 1 June. Both must count as 31 May; cutting the day out of the
    // UTC text would lose the second.
    const sent = { fieldName: "sentAt", fieldType: "DATE" } as const;
    it.each<[string, string, FilterConditionJson]>([
      ["a number", "2", { fieldName: "number", operator: "GT", value: "9" }],
      ["a number that nobody wrote", "3", { fieldName: "number", value: "0" }],
      ["one of some numbers", "13", { fieldName: "number", operator: "IN", value: "9,0" }],
      ["an empty number", "23", { fieldName: "totalSent", operator: "NULL" }],
      ["a choice", "1", { fieldName: "status", value: "CAMPAIGN_STATUS_COMPLETED" }],
      ["the first choice, which nobody wrote", "23", { fieldName: "status", value: campaigns[2].status as string }],
      ["a day", "12", { ...sent, value: "2024-05-31" }],
      ["not a day", "3", { ...sent, value: "2024-05-31", not: true }],
      ["before a moment", "1", { ...sent, fieldType: "DATE_TIME", operator: "LT", value: "2024-06-01T02:59:59Z" }],
      ["no time", "3", { fieldName: "sentAt", operator: "NULL" }],
      ["an empty text", "12", { fieldName: "subject", value: "" }],
      ["a text below another", "12", { fieldName: "subject", operator: "LT", value: "a" }],
      ["a text that holds another", "12", { fieldName: "name", operator: "CONTAINS", value: "ÁGUA" }],
    ])("find %s", (_what, ids, condition) => {
      // These cases are about which records are found, so the ids are sorted before they are
      // compared.
      expect([...idsOf(CampaignSchema, { conditions: [condition] })].sort().join("")).toBe(ids);
    });

    // Members of `match` must all fit, while a list offers alternatives: `[9, 0]` also admits
    // campaign 3, whose number is unset, but its name excludes it. An empty list therefore finds
    // nothing. With two orders, campaigns 2 and 3 tie at a total of 0, the number puts 10 before
    // 0, and campaign 1 with its total of 5 comes last: "231".
    it.each<[string, Query, string]>([
      ["values that must be there", { match: { name: "agua", number: [9, 0] } }, "1"],
      ["an empty value", { match: { subject: undefined } }, "12"],
      ["a moment", { match: { sentAt: "2024-06-01T02:59:59.500Z" } }, "2"],
      ["a moment in another zone", { match: { sentAt: "2024-05-31T00:00:00-03:00" } }, "1"],
      ["no value at all", { match: { name: [] } }, ""],
      ["a text with another order", { main: "agua", orderBy: [{ fieldName: "number", direction: "DESC" }] }, "21"],
      ["a size within a name", { main: "175/65" }, "3"],
      ["a size without its slash", { main: "175 65" }, "3"],
      ["a text and a value", { main: "agua", match: { number: 10 } }, "2"],
      ["equals upwards", {}, "123"],
      ["equals downwards", { orderBy: [{ fieldName: "name", direction: "DESC" }] }, "321"],
      ["two orders", { orderBy: [{ fieldName: "totalSent" }, { fieldName: "number", direction: "DESC" }] }, "231"],
    ])("%s", (_what, query, ids) => expect(idsOf(CampaignSchema, query)).toBe(ids));
  });

  describe("conditions", () => {
    // User 1 joined at midnight of 31 May in São Paulo and user 2 exactly one day later. Up to 31
    // May must therefore include the first and stop just before the second. User 3 has no join
    // time and is not found by these comparisons.
    const joined = { fieldName: "orgs.loja.joinTime", fieldType: "DATE" } as const;
    // As a moment, the time of day counts: from 00:00:01 on 31 May, user 1 is already a second too
    // early.
    const at = { ...joined, fieldType: "DATE_TIME" } as const;
    // Designations are texts, so 10 is above 9 only when they are compared as numbers, and
    // "Gerente" must drop out. A limit without fractions covers its whole second: the access at
    // 23:59:59.5 still counts as up to 23:59:59. The cases with periods depend on the clock and
    // hold because the joins of 2024 lie far enough back.
    it.each<[string, string, FilterConditionJson]>([
      ["text without case and accents", "1", { fieldName: "name", value: "jose DA conceicao" }],
      ["part of a text", "1", { fieldName: "name", operator: "CONTAINS", value: "CEIÇÃO" }],
      [
        "texts as the client quotes them",
        "12",
        { fieldName: "name", operator: "IN", value: "'Ana Lima','José da Conceição'" },
      ],
      ["ids without quotes", "23", { fieldName: "id", operator: "IN", value: "2,3" }],
      [
        "chosen options when no value stands beside them",
        "23",
        { fieldName: "id", operator: "IN", values: [{ value: "2" }, { value: "3" }] },
      ],
      [
        "numbers kept as text, compared as numbers",
        "3",
        { fieldName: "designation", fieldType: "INT", operator: "GT", value: "9" },
      ],
      ["a path through a list", "1", { fieldName: "devices[*].name", value: "caixa 1" }],
      ["a yes or no inside a list", "1", { fieldName: "devices.current", fieldType: "BOOLEAN", value: "true" }],
      ["names as in the schema", "3", { fieldName: "user_type", value: "USER_TYPE_CUSTOMER" }],
      [
        "a path through a missing message",
        "23",
        { fieldName: "securitySettings.totpEnabled", fieldType: "BOOLEAN", value: "false", not: false },
      ],
      ["an empty field", "12", { fieldName: "address", operator: "NULL" }],
      ["an empty list", "1", { fieldName: "access", operator: "NOT_NULL" }],
      ["anything in a list", "1", { fieldName: "devices[*].name", operator: "NOT_NULL" }],
      ["nothing in a list", "23", { fieldName: "devices[*].name", operator: "NULL" }],
      ["a negated condition", "23", { fieldName: "name", operator: "CONTAINS", value: "jose", not: true }],
      // 31 May 00:00 and 1 June 00:00 in São Paulo.
      ["a whole day", "1", { ...joined, value: "2024-05-31" }],
      ["up to a day, that day included", "1", { ...joined, operator: "LTE", value: "2024-05-31" }],
      [
        "up to a day, written with its midnight",
        "1",
        { ...joined, operator: "LTE", value: "2024-05-31T00:00:00-03:00" },
      ],
      ["up to a day, written in UTC", "12", { ...joined, operator: "LTE", value: "2024-06-01T03:00:00.000Z" }],
      ["after a day", "2", { ...joined, operator: "GT", value: "2024-05-31" }],
      ["from a moment", "2", { ...at, operator: "GTE", value: "2024-05-31T00:00:01-03:00" }],
      [
        "up to a second, all of it",
        "1",
        {
          fieldName: "devices.lastAccess",
          fieldType: "DATE_TIME",
          operator: "LTE",
          value: "2024-05-31T23:59:59-03:00",
        },
      ],
      ["a day kept as text", "3", { fieldName: "address", fieldType: "DATE", operator: "GTE", value: "2024-05-31" }],
      ["a period", "", { ...joined, operator: "BETWEEN", value: "last30days" }],
      ["a period of the past", "12", { ...joined, operator: "BETWEEN", value: "overdue" }],
    ])("find %s", (_what, ids, condition) => {
      expect([...where(condition)].sort().join("")).toBe(ids);
    });

    it("join groups of alternatives", () => {
      // `AND_GROUP` starts a new group, so this reads as (id 1 or id 2) and (name with "ana" or
      // name "bruno"). User 1 fails the second group and user 3 the first, which leaves user 2.
      const orConditions: FilterConditionJson[] = [
        { fieldName: "id", value: "1" },
        { fieldName: "id", value: "2" },
        { fieldName: "name", operator: "CONTAINS", value: "ana", filterOperator: "AND_GROUP" },
        { fieldName: "name", value: "bruno" },
      ];
      expect(found({ orConditions })).toBe("2");
      // One of the conditions reads a list, which SQLite cannot compare.
      expect(
        found({
          orConditions: [
            { fieldName: "name", value: "bruno" },
            { fieldName: "access[*].ip", value: "20" },
          ],
        }),
      ).toBe("31");
    });

    // Each text is a part of the expected message. The first case has a label as well, yet the
    // message names the field by its `fieldName`.
    it.each<[string, FilterConditionJson]>([
      ['não tem o campo "cor"', { fieldName: "cor", label: "Cor", value: "1" }],
      // A search that answers yes or no would give a secret away bit by bit.
      ['não tem o campo "password"', { fieldName: "password", operator: "CONTAINS", value: "a" }],
      ["espera uma data", { fieldName: "orgs.loja.joinTime", value: "ontem" }],
      ["espera um número", { fieldName: "designation", fieldType: "INT", value: "dez" }],
      ["período desconhecido", { fieldName: "orgs.loja.joinTime", operator: "BETWEEN", value: "1,2" }],
    ])("refuse what they cannot answer: %s", (message, condition) => {
      // The search runs inside the function given to `expect`, and both places read their results
      // to the end there, so a refusal that comes only while reading is caught too.
      expect(() => where(condition)).toThrow(message);
    });

    it("read the quoted list of texts that hold commas", () => {
      // Splitting at each comma would give three pieces; the comma within the quotes belongs to
      // the first text.
      expect(readList("'A, B','C'")).toEqual(["A, B", "C"]);
    });
  });

  // Words may stand in any order, and an empty text finds everybody in order of name. "gerente"
  // finds nobody, because it stands only in the designation, which is not searched.
  describe("main text", () => {
    // Users are searched by name, e-mail and user name; a message without marked fields in all its texts.
    it.each([
      ["conceicao jose", "1"],
      ["LIMA", "2"],
      ["", "231"],
      ["gerente", ""],
    ])("%s", (main, ids) => expect(found({ main })).toBe(ids));
  });

  describe("order and page", () => {
    // Without an order, users are sorted by name regardless of case; otherwise "ana lima" would
    // come after the capitals. Pages count from 1, so with two users to a page the second holds
    // only the last of "231". The id "9" belongs to no user and is passed over without an error.
    it.each<[string, FilterJson, string]>([
      ["by name without case", {}, "231"],
      ["descending", { orderBy: [{ fieldName: "name", direction: "DESC" }] }, "132"],
      ["the second page", { limit: 2, page: 2 }, "1"],
      ["after skipped records", { limit: 1, skip: 1 }, "3"],
      ["only some ids", { ids: ["3", "1", "9"] }, "31"],
    ])("%s", (_what, filter, ids) => expect(found(filter)).toBe(ids));
  });
});
