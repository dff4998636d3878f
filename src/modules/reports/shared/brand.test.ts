/*
 * Checks how the product's credit in a layout's texts is replaced. A helper wraps one text in a
 * small footer, brands the layout and parses it again, so the expectations are plain text without
 * JSON escapes.
 */
import { expect, it } from "vitest";
import { brandLayout } from "./brand";

const layout = (text: string) => JSON.stringify({ footer: [{ text }], content: [] });
const branded = (text: string, systemName = "Gestor", site = "") =>
  JSON.parse(brandLayout(layout(text), { systemName, site, productHost: "orbiva.example" })).footer[0].text;

it("leaves the layout as it is without a brand of its own", () => {
  // The odd spacing would be lost in parsing and writing, so equality proves that the template
  // came back untouched.
  const untidy = '{ "footer": [{"text":"Gerado por Orbiva"}],\n "content": [] }';
  for (const systemName of ["", "Orbiva", undefined]) expect(brandLayout(untidy, { systemName })).toBe(untidy);
});

it.each([
  ["Gerado por Orbiva e mais", "Gestor", "", "Gerado por Gestor"],
  ['Nota: Gerado por Orbiva "ERP"', "Gestor", "gestor.example", "Nota: Gerado por Gestor - gestor.example"],
  ["Orbiva ERP - www.orbiva.example", "Gestor", "", "Gestor"],
  ["Orbiva - orbiva.example", "Gestor", "", "Gestor"],
  ["Gerado por Orbiva", 'A "B" \\ C', "", 'Gerado por A "B" \\ C'],
  ["Gerado por Orbiva", "A $& $1", "", "Gerado por A $& $1"],
])("%s for %s %s", (text, name, site, expected) => expect(branded(text, name, site)).toBe(expected));
