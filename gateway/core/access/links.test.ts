/*
 * Checks links from making to clean-up against one store that two companies share. The store is
 * built once, so links made in one test are still there in the next, and the checks of stored
 * records pick out their own by purpose or company. Time passes only by faking the clock, which
 * goes back to the real one after each test.
 */
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { LinkSchema } from "#schema/access/link_pb.js";
import { findRoute } from "../routes.ts";
import { makeTestCompanies, type TestCompanies } from "../testCompanies.ts";
import { dropLinks, makeLink, openLink } from "./links.ts";

let both: TestCompanies;
beforeAll(
  () =>
    (both = makeTestCompanies(
      [
        { id: "loja", name: "Loja" },
        { id: "outra", name: "Outra" },
      ],
      findRoute,
    )),
);
afterEach(() => void vi.useRealTimers());
afterAll(() => both.close());

const shop = () => both.as("loja.admin");
const open = (purpose: string, token: string) => openLink<{ id: string }>(both.store, purpose, token);
/**
 * Counts from the clock as it stands, so several waits in one test add up. Only `Date` is faked;
 * timers keep running.
 */
const wait = (days: number) => vi.useFakeTimers({ now: Date.now() + days * 86_400_000, toFake: ["Date"] });
/**
 * Contents and ids together, so that a token stored in either would show.
 */
const kept = () =>
  JSON.stringify(
    both.store.live(LinkSchema.typeName, "").concat(both.store.list(LinkSchema.typeName, "").map(({ id }) => ({ id }))),
  );

it("opens what it was made for, as often as somebody comes, in its own company and without anybody's rights", () => {
  const token = makeLink(shop(), "survey", { id: "7" }, { days: 3 });
  const other = makeLink(both.as("outra.admin"), "survey", { id: "7" }, { days: 3 });
  for (const _visit of [1, 2]) {
    const { context, data } = open("survey", token);
    expect([context.orgId, data, context.caller.user]).toEqual(["loja", { id: "7" }, undefined]);
  }
  expect(open("survey", other).context.orgId).toBe("outra");
  expect(kept()).not.toContain(token);
});

it("refuses what is guessed, cut off, meant for something else, or over", () => {
  const token = makeLink(shop(), "survey", { id: "7" }, { days: 3 });
  // `openLink` digests whatever it gets, so a stored id is digested once more and matches no
  // record.
  const digests = both.store.list(LinkSchema.typeName, "").map(({ id }) => id);
  // Not even a digest from the data file opens the link.
  for (const wrong of ["", "x", token.slice(0, -1), `${token}A`, token.toUpperCase(), ...digests])
    expect(() => open("survey", wrong), wrong).toThrow("não vale mais");
  expect(() => open("signature", token)).toThrow("não vale mais");
  wait(2.9);
  open("survey", token);
  // 2.9 + 0.2 = 3.1 days, just past the 3 that the link was given.
  wait(0.2);
  expect(() => open("survey", token)).toThrow("não vale mais");
  expect(() => makeLink(shop(), "survey", {}, { days: 0 })).toThrow("some days");
});

it("is the same for the same thing, each time for its full days, and another one for each company and purpose", () => {
  const make = (purpose = "document", days = 10, context = shop()) =>
    makeLink(context, purpose, { id: "9" }, { days, same: "9" });
  const token = make();
  // Purpose and company go into the derived token along with the key, so "9" alone does not make
  // two links equal.
  expect(new Set([token, make("survey"), make("document", 10, both.as("outra.admin"))]).size).toBe(3);
  wait(8);
  expect(make()).toBe(token);
  // Day 16: the first 10 days are over, but the call on day 8 moved the end to day 18.
  wait(8);
  expect(open("document", token).data.id).toBe("9");
  // The data are unchanged, yet the link is written again because its end disappears.
  make("document", Infinity);
  wait(9000);
  open("document", token);
});

it("tidies up what has ended, and what belongs to a company that leaves", () => {
  const [short, long, endless] = [1, 100, Infinity].map((days) => makeLink(shop(), "tidy", { days }, { days })) as [
    string,
    string,
    string,
  ];
  // Tidying waits an hour after the last one, which the test before left 16 days ahead of the real
  // clock; 50 days are past that too.
  wait(50);
  makeLink(both.as("outra.admin"), "tidy", { days: 2 }, { days: 2 });
  // JSON has no `Infinity`, so the endless link's data read null.
  expect(
    both.store.live(LinkSchema.typeName, "").flatMap(({ purpose, data }) => (purpose === "tidy" ? [data] : [])),
  ).toEqual(['{"days":100}', '{"days":null}', '{"days":2}']);
  expect(() => open("tidy", short)).toThrow();
  for (const token of [long, endless]) open("tidy", token);
  dropLinks(both.store, "loja");
  expect(both.store.live(LinkSchema.typeName, "").every(({ orgId }) => orgId === "outra")).toBe(true);
  // On day 50 of its 100 this link had time left, so it is the removal that ended it.
  expect(() => open("tidy", long)).toThrow();
});
