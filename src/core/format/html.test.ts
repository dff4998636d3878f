// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { escapeHtml, recordLinkHtml, statusBadgeHtml } from "./html";

it("writes the text of records as text", () => {
  const name = `<img src=x onerror="alert(1)"> & 'Cia'`;
  const holder = document.createElement("div");
  holder.innerHTML = statusBadgeHtml(name, "danger", "check", "<b>2</b>") + recordLinkHtml(name, '"7"', "open-conta");
  expect(holder.querySelector("img")).toBeNull();
  expect(holder.querySelector("b")?.textContent).toBe("2");
  expect(holder.textContent).toBe(`${name}2${name}`);
  expect(holder.querySelector("a")?.dataset).toMatchObject({ action: "open-conta", id: '"7"' });
  expect([escapeHtml(null), escapeHtml(0)]).toEqual(["", "0"]);
});
