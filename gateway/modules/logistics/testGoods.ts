/** For tests: a shop that sells, ships, delivers, takes returns and issues notes, by the same calls as users. */
import "../../core/zone.ts";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { ShipmentJson } from "#schema/shipment/shipment_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import type { Context } from "../../core/context.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { newId } from "../../core/records.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { seal } from "../../core/vault.ts";
import { orders } from "../orders/shared/orders.ts";
import { issue, pack } from "../settings/shared/certificateSamples.ts";
import { installCertificate } from "../settings/shared/installedCertificate.ts";
import { moveStock } from "../stock/shared/moveStock.ts";

/**
 * Shared by the shop and its customer, so both are in the same city and state.
 */
const address = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "850",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endUf: "MG",
};
/**
 * Sent as the person in each order from `sell`. Its id is that of the record which `openShop`
 * creates, so the two must stay alike.
 */
export const rita = {
  id: "rita",
  nome: "Rita Souza",
  cpfCnpj: "11444777000161",
  endCidadeCodigo: "3106200",
  ...address,
};

/**
 * Both are set by `openShop`, and importers see the new values through the live binding. The
 * helpers below fail if called before that.
 */
export let shop: TestCompanies;
export let ana: Context;

/**
 * Creates what the helpers refer to by fixed ids: "joao" drives the trucks, "cash" is how orders
 * are paid, "plain" is the tax rule named in the settings, and "loja" is both the company and its
 * settings. Renaming one here means changing it in the helpers too.
 */
export async function openShop(): Promise<void> {
  const company = { cpfCnpj: "12345678000195", ie: "0623079040081", simples: true, endCidadeCodigo: "3106200" };
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja", ...company, ...address }]);
  ana = shop.as("loja.admin");
  installCertificate(ana, pack([issue()]), "senha-a1");
  ana.records(TributacaoSchema).create({ nome: "Simples", cfopSaida: "5102" }, "plain");
  const home = {
    id: "1",
    zipCode: address.endCep,
    address: address.endEndereco,
    number: address.endNumero,
    neighborhood: address.endBairro,
    city: address.endCidade,
    cityCode: rita.endCidadeCodigo,
    state: address.endUf,
  };
  ana.records(PersonSchema).create({ name: rita.nome, cpfCnpj: rita.cpfCnpj, address: [home] }, "rita");
  ana.records(PersonSchema).create({ name: "João" }, "joao");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  const config = newConfig();
  const nfceConfig = { csc: seal(shop.store, "settings", "SEGREDO"), cscId: "1" };
  // Keeps the default settings for notes and replaces just these, so that `tributacaoId` points to
  // the rule created above.
  const dfe = { ...config.dfe, regimeTributario: "SIMPLES", tributacaoId: "plain", nfceConfig };
  ana.records(ConfigSchema).create({ ...config, nome: "Loja", dfe }, "loja");
}
export const closeShop = () => shop.close();

/** Sets when goods that are not shipped leave stock. */
export function takeAt(moment: "item" | "closing"): void {
  // For "item" the field is set to undefined, which takes back an earlier "closing". The other
  // sales settings are carried over, as they are in the same object.
  const configs = ana.records(ConfigSchema);
  const { vendas, ...config } = configs.get("loja");
  const baixaEstoqueMomento = moment === "closing" ? ("BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" as const) : undefined;
  configs.update("loja", { ...config, vendas: { ...vendas, baixaEstoqueMomento } });
}

/**
 * Calls as the shop's administrator. The answer is taken to hold an order unless the caller names
 * another type, which is not checked at run time.
 */
export const ask = <T = { pedido: PedidoJson }>(verb: string, path: string, body: object = {}) =>
  shop.call<T>(ana, verb, path, body);

export function newProduct(there: number, more: object = {}): string {
  // `more` comes last, so a test can replace any of these values, the price or the unit for
  // instance.
  const product = { nome: "Pote", un: "UN", valorUnitario: 10, ncm: "04069020", situacao: "ATIVO", ...more };
  const { id = "" } = ana.records(ProdutoSchema).create(product);
  // Opening stock is booked as a manual movement with an origin of its own. With 0 nothing is
  // booked, and `free` answers 0 for a product that has no total yet.
  if (there)
    moveStock(ana, { origem: "MANUAL", origemId: newId() }, [{ lineId: "1", produtoId: id, quantidade: there }]);
  return id;
}
export const free = (id: string) => Number(ana.records(ProdutoSchema).get(id).quantidadeEstoqueTotal ?? 0);

// --- Sales

export const order = (id: string): PedidoJson => orders(ana).get(id);
export const isDelivered = (id: string) => Boolean(order(id).dataHoraEntrega);
/**
 * Each quantity becomes a line of its own for the same product: 2 and 3 give an order of two
 * lines, not one of 5. The `line` argument of other helpers is the index in that list, from 0.
 */
export async function sell(produtoId: string, ...quantities: number[]): Promise<string> {
  const produtos = quantities.map((quantidade) => ({ produtoId, quantidade }));
  return (await ask("POST", "/pedidos", { pedido: { tipo: "ped", pessoa: rita, produtos } })).pedido.id!;
}
export async function pay(id: string): Promise<string> {
  // Pays all that is owed at this moment, so a second call after a change of the order covers just
  // the rest. The id is made here because `takeBackPayment` needs it.
  const payment = { id: newId(), formaPagamentoId: "cash", valorPago: order(id).divida };
  await ask("POST", `/pedidos/${id}/payments`, { payments: [payment] });
  return payment.id;
}
export const takeBackPayment = (id: string, payment: string) =>
  outcome(ask("POST", `/pedidos/${id}/payments/${payment}/cancel`, { reason: "Nota falsa" }));
export async function sellPaid(produtoId: string, quantity: number): Promise<string> {
  const id = await sell(produtoId, quantity);
  await pay(id);
  return id;
}
export const change = (id: string, quantidade: number, line = 0) => {
  // This is read before the call is wrapped by `outcome`, so a line that does not exist throws at
  // once instead of giving a text to compare.
  const product = order(id).produtos![line]!;
  return outcome(ask("PUT", `/pedidos/${id}/produtos/${product.id}`, { product: { ...product, quantidade } }));
};
export const cancel = (id: string, onlyCheck = false) =>
  outcome(ask("POST", `/pedidos/${id}/cancel`, { reason: "Cliente desistiu", onlyCheck }));
export const remove = (id: string) => outcome(ask("DELETE", `/pedidos/${id}`));
/**
 * Unlike its neighbours this is not wrapped by `outcome`: the caller gets the answer itself, and a
 * refusal rejects the promise.
 */
export const merge = (...ids: string[]) => ask("POST", "/pedidos/mescla", { tipo: "ped", ids });
/**
 * A return takes two calls, one to create it and one to finish it. The second needs the id from
 * the first, so a refusal of the first ends the chain and becomes the outcome.
 */
export async function giveBack(id: string, quantidade: number, line = 0): Promise<string> {
  const itens = [{ vendaItemId: order(id).produtos![line]!.id, quantidade }];
  return outcome(
    ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", { pedidoId: id, itens }).then(
      ({ devolucao }) => ask("POST", `/devolucao/${devolucao.id}/finaliza`),
    ),
  );
}

// --- Trucks

export const truck = async () =>
  (await ask<{ shipment: ShipmentJson }>("POST", "/shipments", { shipment: { driverPersonId: "joao" } })).shipment.id!;
/**
 * Loads a quantity of one order line, so one line can be spread over several trucks by calling
 * this for each.
 */
export const load = (truckId: string, orderId: string, quantity: number, line = 0) =>
  outcome(
    ask("POST", `/shipments/${truckId}/orders`, {
      items: [{ orderId, orderItemId: order(orderId).produtos![line]!.id, quantity }],
    }),
  );
/**
 * The start is requested only once the check has succeeded; the outcome tells of whichever was
 * refused.
 */
export const leave = (truckId: string) =>
  outcome(ask("POST", `/shipments/${truckId}/check`).then(() => ask("POST", `/shipments/${truckId}/start`)));
const say = (newStatus: "DELIVERED" | "DELIVERY_FAILED") => (truckId: string, orderId: string) => {
  // Both texts go along whatever the status is, so one body serves successful and failed
  // deliveries.
  const words = { recipientName: "Rita", failureReason: "Portão fechado" };
  return outcome(ask("POST", `/shipments/${truckId}/delivery`, { orderId, newStatus, ...words }));
};
export const [deliver, fail] = [say("DELIVERED"), say("DELIVERY_FAILED")];
export const end = (truckId: string) => outcome(ask("POST", `/shipments/${truckId}/complete`));
/** Loads an order and sends it off; answers the shipment's id. */
export async function send(orderId: string, quantity: number, line = 0): Promise<string> {
  const id = await truck();
  // The elements are awaited in order, so loading is over before the truck leaves. Leaving is
  // tried even if loading was refused, and the error below then shows both outcomes.
  const said = [await load(id, orderId, quantity, line), await leave(id)];
  // Throws instead of answering a text, as tests use this to prepare: a trip that did not start
  // should stop them here.
  if (said.some((one) => one !== "done")) throw new Error(said.join(" "));
  return id;
}

// --- Notes

/** Sets how the simulated authority answers. */
export const sefazIs = (mode: "ok" | "silent" | "down") => switchCounterpart(shop.store, "sefaz", { mode, seconds: 0 });

export const readNote = async (id: string, tipo = "nfe") => (await ask<{ nfe: NfeJson }>("GET", `/${tipo}/${id}`)).nfe;
/** Issues a fiscal note for sales; answers its id. */
export async function note(ids: string | string[], tipo: "nfe" | "nfce", apenasGerar = false): Promise<string> {
  // A single id and a list are both accepted; `flat` turns either into one list.
  const { pedido } = await ask("POST", "/pedidos/gera-nf", { ids: [ids].flat(), tipo, apenasGerar });
  // The answered order holds the note's id in `nfeId` or `nfceId`, depending on the kind asked
  // for.
  return pedido[`${tipo}Id`]!;
}
export const issueDraft = (id: string) => outcome(ask("POST", `/nfe/${id}/emitir`));
export const cancelNote = (id: string, tipo = "nfe") =>
  outcome(ask("POST", `/${tipo}/${id}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" }));
/** Issues an NF-e that replaces consumer notes; answers its id. */
export const replace = async (...ids: string[]) =>
  (await ask<{ nfe: NfeJson }>("POST", "/nfce/reimpressao", { ids, pessoaCpfCnpj: rita.cpfCnpj })).nfe.id!;
export async function returnNote(id: string, quantidadeDevolver: number, tipo = "nfe"): Promise<string> {
  // Returns only from the first line of the note, and keeps that line's unit.
  const { produtos = [] } = await readNote(id, tipo);
  const itensADevolver = [{ id: produtos[0]!.id, un: produtos[0]!.un, quantidadeDevolver }];
  // The return is issued under /nfe even when the note given back is an "nfce", since the
  // generated document is read from `nfe` in both cases.
  return outcome(
    ask<{ nfe: NfeJson }>("POST", `/${tipo}/gerar-devolucao`, { ids: [id], itensADevolver, force: true }).then(
      ({ nfe }) => ask("POST", `/nfe/${nfe.id}/emitir`),
    ),
  );
}
export const link = (orderId: string, nfeId: string) =>
  outcome(ask("POST", `/pedidos/${orderId}/vincula-nf-manual`, { id: orderId, nfeId, nfeTipo: "nfe" }));
