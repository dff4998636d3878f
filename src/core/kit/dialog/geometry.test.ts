// @vitest-environment happy-dom
import { beforeEach, describe, expect, it } from "vitest";
import { loadGeometry, positionStyle, saveGeometry, windowPosition } from "./geometry";

// In windowPosition each point is taken from the given position first, then from the dialog's own
// one, then "center". `of` ends up as "window" even when another element was named, as with
// "#button" in the second row.
describe("position of a dialog", () => {
  const base = { my: "left top", offset: "1 2" };

  // An offset of {x: 10} gets 0 for the missing y and becomes "10 0". The word "center" is not an
  // object, so the dialog's own position comes back unchanged, and with neither the result is
  // undefined.
  it.each([
    [{ offset: { x: 10 } }, undefined, { my: "center", at: "center", of: "window", offset: "10 0" }],
    [
      { at: "right bottom", of: "#button", offset: "5 6" },
      base,
      { my: "left top", at: "right bottom", of: "window", offset: "5 6" },
    ],
    ["center", base, base],
    [undefined, undefined, undefined],
  ])("%o over %o is %o", (position, own, result) => expect(windowPosition(position, own)).toEqual(result));

  // `at` "center" gives 50% on both axes. `my` "right top" shifts the dialog back by 100% of its
  // width and 0% of its height, so its right top corner meets that point.
  it("stands at its point of the window", () => {
    expect(positionStyle({ my: "right top", at: "center", offset: "-10 20" })).toMatchObject({
      left: "calc(50% + -10px)",
      top: "calc(50% + 20px)",
      translate: "-100% -0%",
    });
  });
});

describe("remembered place and size", () => {
  beforeEach(() => localStorage.clear());

  it("comes back as it was left", () => {
    saveGeometry("key", { left: 10.4, top: 20.6, width: 300.2, height: 200 });
    expect(loadGeometry("key")).toEqual({
      position: { my: "left top", at: "left top", of: "window", offset: "10 21" },
      width: "300px",
      height: "200px",
    });
  });

  it("is in sight on a smaller screen, too", () => {
    const { innerWidth, innerHeight } = window;
    // The corner lies 500 pixels beyond the right edge, so it is pulled back to the window's size
    // less the dialog's.
    saveGeometry("key", { left: innerWidth + 500, top: innerHeight + 200, width: 300, height: 200 });
    expect(loadGeometry("key")?.position?.offset).toBe(`${innerWidth - 300} ${innerHeight - 200}`);
    // At twice the window's size the room left is negative, and the lower limit of 0 wins.
    saveGeometry("key", { left: 50, top: 50, width: innerWidth * 2, height: innerHeight * 2 });
    expect(loadGeometry("key")?.position?.offset).toBe("0 0");
  });

  it("is nothing for a dialog without a size, and for text that cannot be read", () => {
    // Saving returns early at width 0, and the storage was emptied before the test, so there is no
    // record to load.
    saveGeometry("key", { left: 1, top: 1, width: 0, height: 10 });
    expect(loadGeometry("key")).toBeUndefined();
    localStorage.setItem("key", "{broken");
    expect(loadGeometry("key")).toBeUndefined();
    // Readable JSON still yields an object, but a number and an empty text both count as
    // undefined.
    localStorage.setItem("key", '{"width":300,"height":""}');
    expect(loadGeometry("key")).toEqual({ position: undefined, width: undefined, height: undefined });
  });
});
