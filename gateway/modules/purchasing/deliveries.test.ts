import "../../core/zone.ts";
import "../nfe/incoming.rules.ts";
import "../products/products.rules.ts";
import "./purchaseOrders.rules.ts";
import "./receipts.rules.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { PurchaseOrderJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { vendorFields } from "../../../src/modules/purchasing/shared/orderRules.ts";
import type { Context } from "../../core/context.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let companies: TestCompanies;
let shop: Context;
beforeAll(() => {
  companies = makeTestCompanies([{ id: "shop", name: "Loja", cpfCnpj: "11444777000161" }], findRoute);
  shop = companies.as("shop.admin");
  shop.records(ConfigSchema).create({ ...newConfig(), nome: "Loja" }, "shop");
});
afterAll(() => companies.close());

type Answer = { purchaseOrder: PurchaseOrderJson };
const ask = <T>(verb: string, path: string, body: object = {}) => companies.call<T>(shop, verb, path, body);

/** The same numbers for the same seed. */
const chance = (seed: number) => () => (seed = (seed * 16807) % 2147483647) / 2147483647;

/** Two deliveries with a note for each product, or for both; some are counted, and some of that is taken back. */
async function play(seed: number): Promise<void> {
  const random = chance(seed * 7919);
  const pick = <T>(list: readonly T[]): T | undefined => list[Math.floor(random() * list.length)];
  const goods = ["Pote", "Tampa"].map(
    (nome) => shop.records(ProdutoSchema).create({ nome, un: "UN", situacao: "ATIVO" }).id!,
  );
  const person = { name: "Vidros Sul", cpfCnpj: String(10_000_000_000_000 + seed), status: "PERSON_STATUS_ACTIVE" };
  const vendor = shop.records(PersonSchema).create(person as { name: string });
  const pessoa = { id: vendor.id, nome: vendor.name, cpfCnpj: vendor.cpfCnpj };
  const deliveries = [1, 2].map((day) => {
    const pieces = goods.map(() => 10 * day + Math.floor(random() * 9));
    const parts =
      random() < 0.7
        ? [
            [pieces[0]!, 0],
            [0, pieces[1]!],
          ]
        : [pieces];
    const notes = parts.map((part, index) => {
      const produtos = goods.flatMap((produtoId, place) =>
        part[place]
          ? { id: produtoId, produtoId, quantidade: part[place], valorUnitario: 5, total: 5 * part[place] }
          : [],
      );
      const dataHoraEmissao = `2027-03-${20 + day}T12:00:00Z`;
      const note = { tipo: "nfeentrada", situacao: "PENDENTE", numero: 10 * day + index, serie: 1, dataHoraEmissao };
      const { id = "", numero } = shop.records(NfeSchema).create({ ...note, pessoa, produtos });
      return { id, numero, part, isAccepted: false };
    });
    return { pieces, notes, isCounted: false };
  });
  const items = goods.map((productId) => ({ productId, quantity: 99, unitPrice: 5 }));
  const { purchaseOrder } = await ask<Answer>("POST", "/purchase-orders", {
    purchaseOrder: { ...vendorFields(vendor), items },
  });
  const path = `/purchase-orders/${purchaseOrder.id}`;
  await ask("POST", `${path}/issue`);

  const steps: string[] = [];
  for (let turn = 0; turn < 12; turn++) {
    const delivery = pick(deliveries)!;
    const { pieces, notes } = delivery;
    const accepted = notes.filter(({ isAccepted }) => isAccepted);
    const waiting = pick(notes.filter(({ isAccepted }) => !isAccepted));
    const kind = random();
    if (kind < 0.3 && !delivery.isCounted) {
      const invoiceNumber = String((accepted[0] ?? pick(notes)!).numero);
      const counted = purchaseOrder.items!.map(({ id: itemId }, place) => ({ itemId, quantity: pieces[place] }));
      await ask("POST", `${path}/receipt`, { receipt: { invoiceNumber, items: counted } });
      delivery.isCounted = true;
      steps.push(`count ${pieces.join("+")} with note ${invoiceNumber}`);
    } else if (kind < 0.75 && waiting) {
      const body = { id: waiting.id, naturezaOperacao: "Compra para revenda" };
      const said = await outcome(ask("POST", "/nfe-entrada/aceitar", body));
      const mesmaEntrega = delivery.isCounted ? "SIM" : "NAO";
      if (said !== "done") await ask("POST", "/nfe-entrada/aceitar", { ...body, mesmaEntrega });
      waiting.isAccepted = true;
      steps.push(`accept note ${waiting.numero}`);
    } else if (kind > 0.75 && accepted[0]) {
      await ask("POST", `/nfe-entrada/${accepted[0].id}/desfazer-aceite`);
      accepted[0].isAccepted = false;
      steps.push(`take back note ${accepted[0].numero}`);
    }
    const there = goods.map((id) => shop.records(ProdutoSchema).get(id).quantidadeEstoqueTotal ?? 0);
    const came = goods.map((_, place) =>
      deliveries
        .flatMap(({ isCounted, ...one }) =>
          isCounted ? one.pieces[place]! : one.notes.map(({ isAccepted, part }) => (isAccepted ? part[place]! : 0)),
        )
        .reduce((total, quantity) => total + quantity, 0),
    );
    expect({ steps, there }).toEqual({ steps, there: came });
  }
}

it("whatever is counted, accepted or taken back first, each delivery is in stock once", async () => {
  for (let seed = 1; seed <= 30; seed++) await play(seed);
});
