// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { infoHtml, timeOpenHtml } from "./listCells";

/**
 * 25 hours back, so a delivery promised for then is late whatever the time of day.
 */
const yesterday = new Date(Date.now() - 25 * 3_600_000).toISOString();

it.each<[what: string, order: PedidoJson, shown: string[]]>([
  ["nothing to know", { situacao: "FECHADO" }, ["—"]],
  [
    "a discount that waits, and a late delivery",
    { situacao: "PENDENTE", liberacaoPendente: true, previsaoEntrega: yesterday },
    ["Aguarda liberação", "Entrega atrasada"],
  ],
  ["a delivery that has come", { situacao: "PENDENTE", previsaoEntrega: yesterday, dataHoraEntrega: yesterday }, ["—"]],
  ["its note", { situacao: "FECHADO", nfceId: "n1", nfceNumero: 77, nfceSituacao: "AUTORIZADA" }, ["NFC-e 77"]],
  [
    "a note that was refused",
    { situacao: "FECHADO", nfceId: "n1", nfceSituacao: "INCONSISTENTE" },
    ["NFC-e não emitida"],
  ],
])("tells of %s", (_what, order, shown) => {
  // Chips are compared one by one through their em elements. Without any, the cell's whole text is
  // compared, which is how the dash is checked.
  const cell = document.createElement("p");
  cell.innerHTML = infoHtml(order);
  expect(
    cell.querySelector("em")
      ? [...cell.querySelectorAll("em")].map(({ textContent }) => textContent)
      : [cell.textContent],
  ).toEqual(shown);
});

// The name must arrive escaped. The colour holds a quote and spaces, so it fails the pattern for
// colours and no style is written at all.
it("takes no markup from the name and the colour of a step", () => {
  const html = infoHtml({ acompanhamento: { name: "<b>Novo</b>", color: 'red" onclick="alert(1)' } });
  expect(html).toContain("&lt;b&gt;Novo");
  expect(html).not.toContain("onclick");
});

it("counts the time until the end", () => {
  expect(timeOpenHtml({ situacao: "PENDENTE", createdAt: yesterday })).toContain("is-open");
  // From 12:00 on the 1st to 17:00 on the 3rd is 53 hours, hence 2d 5h. The closing time ends the
  // count, so the result does not depend on today.
  expect(
    timeOpenHtml({
      situacao: "FECHADO",
      createdAt: "2026-01-01T12:00:00Z",
      dataHoraFechamento: "2026-01-03T17:00:00Z",
    }),
  ).toMatch(/time-open".* 2d 5h</);
  expect(timeOpenHtml({})).toBe("—");
});
