/*
 * Checks the plain functions behind the drop-down lists: reading and searching entries, comparing
 * values and computing where a box goes. Positions are worked out from plain numbers, so no
 * browser environment is needed.
 */
import { describe, expect, it } from "vitest";
import { isSameValue, searchOptions, toOptions } from "./options";
import { placeBeside, placeInHost } from "./placement";

const texts = (options: { text: string }[]) => options.map(({ text }) => text);

describe("options", () => {
  it("reads texts, pairs, records and groups", () => {
    expect(toOptions(["UN"])[0]).toMatchObject({ value: "UN", text: "UN" });
    expect(toOptions([{ value: 1, text: "Um" }])[0]).toMatchObject({ value: 1, text: "Um" });
    const records = [{ id: "7", pessoa: { nome: "Ana" } }];
    expect(toOptions(records, { valueExpr: "id", displayExpr: "pessoa.nome" })[0]).toMatchObject({
      value: "7",
      text: "Ana",
    });
    expect(toOptions([{ key: "Sul", items: ["RS", "SC"] }], { grouped: true })).toMatchObject([
      { text: "RS", group: "Sul" },
      { text: "SC", group: "Sul" },
    ]);
  });

  // Words may come in any order. "PP" stands before "P" in the list, yet the exact match must come
  // first because Enter takes the first entry.
  it("finds without case and accents, beginnings first", () => {
    const cities = toOptions(["Campo São João", "São Paulo", "Santos"]);
    expect(texts(searchOptions(cities, "sao"))).toEqual(["São Paulo", "Campo São João"]);
    expect(texts(searchOptions(cities, "joao campo"))).toEqual(["Campo São João"]);
    expect(texts(searchOptions(cities, " "))).toHaveLength(3);
    expect(texts(searchOptions(toOptions(["PP", "P", "M"]), "p"))).toEqual(["P", "PP"]);
  });

  it("knows an id as text and as number", () => {
    expect(isSameValue(3, "3")).toBe(true);
    expect(isSameValue(null, "")).toBe(false);
  });
});

describe("placement", () => {
  const screen = { innerWidth: 1000, innerHeight: 600 };
  const box = { width: 350, height: 230 };

  // Below, the top is 132 + 4 = 136. In the second row only 600 - 532 - 4 = 64 remain for a height
  // of 230, so the box goes to 500 - 4 - 230 = 266. In the third, left is held at 1000 - 350 - 8 =
  // 642.
  it.each([
    ["below", { left: 100, top: 100, bottom: 132 }, { left: 100, top: 136 }],
    ["above where there is no room below", { left: 100, top: 500, bottom: 532 }, { left: 100, top: 266 }],
    ["inside the right edge", { left: 900, top: 100, bottom: 132 }, { left: 642, top: 136 }],
  ])("%s", (_, anchor, place) => {
    expect(placeBeside(anchor, box, screen)).toEqual(place);
  });

  it("is measured from the element that holds the box", () => {
    // Left is 120 - 20, and top is 232 - 50 plus the gap of 4.
    expect(placeInHost({ left: 120, bottom: 232 }, { left: 20, top: 50 })).toEqual({ left: 100, top: 186 });
  });
});
