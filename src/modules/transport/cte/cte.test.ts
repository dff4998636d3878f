/*
 * Checks how a person of the register becomes a party or taker, what CteService asks for and makes
 * of the answers, and what the cells of the list print. No server is needed: a spy stands in for
 * the service's call, and its last arguments show the request. The sample company serves the party
 * and the cell checks alike, since its name carries markup that must come out escaped.
 */
import { expect, it, vi } from "vitest";
import type { PersonJson } from "#schema/person/person_pb.js";
import { styleCell } from "./cells";
import { CteService, getParteModel } from "./CteService";
import { partyFrom, takerFrom } from "./parties";

const shop: PersonJson = {
  id: "1",
  name: "Loja <b>A</b>",
  cpfCnpj: "11444777000161",
  ident: "0623079040081",
  contacts: [{ phone: "3133334444", email: "a@a.example" }],
  address: [{ address: "Rua A", city: "Belo Horizonte", cityCode: "3106200", state: "MG" }],
};

it("never puts one company at the address of another", () => {
  const first = partyFrom(getParteModel(), shop);
  expect(first).toMatchObject({ nome: shop.name, fone: "3133334444", cidadeCodigo: 3106200, ie: "0623079040081" });
  const bare: PersonJson = { id: "2", name: "Outra", cpfCnpj: "11222333000181" };
  // The ids differ, 1 and then 2, so the phone and address of the first company must vanish along
  // with its name.
  expect(partyFrom(first, bare)).toEqual({ ...getParteModel(), id: "2", nome: "Outra", documento: "11222333000181" });
  // What was typed before anybody was chosen is about him.
  expect(partyFrom({ ...getParteModel(), fone: "31999990000" }, bare).fone).toBe("31999990000");
  expect(partyFrom(first, null)).toEqual(getParteModel());
  expect(takerFrom({ servico: 5, nome: "X" }, null)).toEqual({ servico: 5, id: "", nome: "", documento: "", ie: "" });
});

it("asks for lists and completes what comes back", async () => {
  const service = new CteService();
  const call = vi.spyOn(service, "call").mockResolvedValue({} as never);
  expect(
    await service.crudList({
      situacao: 2,
      createdAtGte: "2024-05-01T03:00:00.000Z",
      createdAtLte: "2024-05-31T03:00:00.000Z",
    }),
  ).toEqual([]);
  // A single state becomes a list, and each bound moves to the edge of its day: 03:00 goes back to
  // 00:00:00 or forward to 23:59:59.
  expect(call.mock.lastCall![1]).toEqual({
    main: "",
    situacao: [2],
    createdAtGte: "2024-05-01T00:00:00.000Z",
    createdAtLte: "2024-05-31T23:59:59.000Z",
  });
  const key = "1".repeat(44);
  await service.crudList({ filter: { main: key }, main: key });
  expect(call.mock.lastCall![1]).toEqual({ filter: { main: key }, main: key });

  service.setRecord({
    id: "9",
    componentesPrestacao: [{ tipo: "TIPO_COMPONENTE_VPREST_OUTROS" as never }],
    tomador: { servico: "TOMADOR_SERVICO_DESTINATARIO" as never },
  });
  // Enum names come out as numbers, OUTROS as 99 and DESTINATARIO as 4, and groups the answer left
  // out are filled in.
  expect(service.record).toMatchObject({
    tipoCte: 1,
    ambiente: 1,
    tomador: { servico: 4, ie: "" },
    componentesPrestacao: [{ tipo: 99 }],
    remetente: getParteModel(),
    documentosReferenciados: [],
  });
  service.setRecord({ id: "9" });
  expect(service.record.tomador).toEqual({ servico: 1, documento: "", nome: "", ie: "" });
  // Each model needs a party of its own, or typing in one record would change the next.
  expect(service.getModel().remetente).not.toBe(service.getModel().remetente);
});

it("writes cells without the markup of names", () => {
  expect(styleCell("remetente.nome", { remetente: { nome: shop.name } })).toContain("Loja &lt;b&gt;A&lt;/b&gt;");
  expect(styleCell("situacao", { Situacao: 77 })).toContain("77");
  // The angle brackets pin the visible text and not the title: 50 digits are cut to 44.
  expect(styleCell("numero", { numero: 0, serie: 0, chave: "9".repeat(50) })).toContain(`>${"9".repeat(44)}<`);
  expect(styleCell("numero", { numero: 7, serie: 2 })).toContain("Nº: 7 Série: 2");
  expect(styleCell("protocolo", {})).toContain(">-<");
  expect([styleCell("situacao"), styleCell("tomador.nome", {}), styleCell("cfop", { cfop: "5353" })]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});
