import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { menuOf } from "@/core/commands";
import { formGroups, type SaleScreen, saleActions } from "./actions";
import { documentType } from "./shared/documentTypes";
import type { SaleSubject } from "./shared/SaleSubject";

beforeEach(() => setActivePinia(createPinia()));

const subject = (order: PedidoJson, more: Partial<SaleSubject> = {}) =>
  ({
    order,
    orders: [order],
    inDetail: true,
    type: documentType(order.tipo),
    may: () => true,
    hasPermission: () => true,
    ...more,
  }) as SaleSubject;
const menu = (about: SaleSubject) => menuOf(saleActions({} as SaleScreen), about, formGroups);
const texts = (about: SaleSubject) => menu(about).flatMap(({ text, header }) => (header ? [] : text));

it("offers for the open document what can be done with it now", () => {
  const quote = texts(subject({ id: "1", tipo: "orc", situacao: "PENDENTE" }));
  expect(quote.slice(0, 3)).toEqual(["Criar pedido", "Criar ordem de serviço", "Enviar ao cliente"]);
  expect(quote).not.toContain("Recalcular comissão");
  const sale = { id: "1", tipo: "ped", situacao: "PENDENTE" };
  expect(texts(subject({ ...sale, divida: 10 }))).toContain("Enviar cobrança");
  expect(texts(subject({ ...sale, divida: 0 }))).not.toContain("Enviar cobrança");
  expect(texts(subject(sale, { may: (action) => action !== "altera" }))).toEqual([
    "Enviar ao cliente",
    "Copiar link de acompanhamento",
    "QR code de acompanhamento",
    "Termo de garantia",
  ]);
});

it("says in the list what has to be chosen first", () => {
  const hints = (orders: PedidoJson[]) =>
    menu(subject({}, { orders, inDetail: false, type: documentType("os") }))
      .filter(({ hint }) => hint)
      .map(({ text, hint }) => [text, hint]);
  expect(hints([])).toContainEqual(["Receber ordens de serviço escolhidas", "Escolha na lista"]);
  expect(hints([{ id: "1" }])).toEqual([]);
  expect(hints([{ id: "1" }, { id: "2" }])).toEqual([["Clonar ordem de serviço escolhida", "Escolha uma só na lista"]]);
});
