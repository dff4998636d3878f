// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { escapeHtml, recordLinkHtml, setCellHtml, statusBadgeHtml } from "./html";

it("writes the text of records as text", () => {
  // Contains all five characters that are escaped, so a gap in the table would change the text
  // read back below.
  const name = `<img src=x onerror="alert(1)"> & 'Cia'`;
  const holder = document.createElement("div");
  holder.innerHTML = statusBadgeHtml(name, "danger", "check", "<b>2</b>") + recordLinkHtml(name, '"7"', "open-conta");
  expect(holder.querySelector("img")).toBeNull();
  // The last argument of the badge goes in as markup, so its tag becomes a real element, unlike
  // those in the name.
  expect(holder.querySelector("b")?.textContent).toBe("2");
  expect(holder.textContent).toBe(`${name}2${name}`);
  expect(holder.querySelector("a")?.dataset).toMatchObject({ action: "open-conta", id: '"7"' });
  expect([escapeHtml(null), escapeHtml(0)]).toEqual(["", "0"]);
});

it("lets no cell run anything", () => {
  const cell = document.createElement("div");
  // Joins the names of tags and attributes, so that one pattern can search both.
  const shown = (html: string) => {
    setCellHtml(cell, html);
    return [...cell.querySelectorAll("*")]
      .flatMap((element) => [element.localName, ...element.getAttributeNames()])
      .join(" ");
  };
  // Matches the quick pattern, as its address begins with a slash, and is set without the
  // sanitiser.
  expect(shown('<span class="a" title="b"><img src="/x.png" alt=""></span>')).toBe("span class title img src alt");
  // None of these matches the quick pattern, so each one goes through the sanitiser.
  for (const html of [
    '<img src="x" onerror="run()">',
    '<img src="/x.png"onerror="run()">',
    '<b title=\'"\' onclick="run()">a</b>',
    '<b class="a"\nonclick="run()">a</b>',
    '<a href="javascript:run()">a</a>',
    "<script>run()</script>",
    '<b title="<img src=x onerror=run()>">a</b>',
    "<b/onclick=run()>a</b>",
  ])
    expect(shown(html)).not.toMatch(/on\w+|script|href/);
});
