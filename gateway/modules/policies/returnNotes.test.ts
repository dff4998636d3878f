/*
 * Checks the notes issued for returned goods, by running whole sales through the shop's own
 * requests. A test usually sells, pays, has the sale's note issued, gives goods back and then asks
 * for the note of that return; several change this order on purpose, since what is noted depends
 * on what came back before. The last group covers the other direction, in which the customer's own
 * note comes in and has to find its return. One shop, opened once, serves all the tests, so stored
 * sales and settings stay from one to the next, and a test that changes the settings for itself
 * puts them back at its end.
 */
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { memberOf } from "../../core/access/companies.ts";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { newId } from "../../core/records.ts";
import { outcome } from "../../core/testCompanies.ts";
import { notes } from "../nfe/shared/notes.ts";
import { ana, ask, closeShop, newProduct, openShop, order, pay, rita, shop } from "../logistics/testGoods.ts";
import { findAccount } from "../titles/shared/cashback.ts";
import { tellMissingNotes } from "./missingNotes.rules.ts";
import { returns } from "./shared/returns.ts";

beforeEach(() => void vi.stubEnv("ORBIVA_CBS", "8,8"));
beforeAll(async () => {
  await openShop();
  // The update gets the whole settings with only the tax regime replaced, so the other settings
  // under dfe are handed on as they were.
  const { dfe, ...config } = ana.records(ConfigSchema).get("loja");
  ana.records(ConfigSchema).update("loja", { ...config, dfe: { ...dfe, regimeTributario: "NORMAL" } });
  // The key has to be the regime set above, and the id "normal" is the one that the products of
  // these tests name as their taxation.
  const icmsPorRegime = { NORMAL: { cst: "00" } };
  ana.records(TributacaoSchema).create({ nome: "Normal", cfopSaida: "5102", icmsPorRegime }, "normal");
});
afterAll(closeShop);

/**
 * descontoValor belongs to this one line. A discount on the whole sale goes into the order itself,
 * through the second parameter of sell.
 */
interface Line {
  quantidade: number;
  valorUnitario: number;
  descontoValor?: number;
}

/**
 * Stores a sale without paying it and answers its id. All its lines are of one product, so only
 * price, quantity and discount tell them apart. The default product is made anew on each call; two
 * sales share one only if the caller passes it. What is in "more" is spread last and wins over the
 * fields before it.
 */
async function sell(
  lines: readonly Line[],
  more: PedidoJson = {},
  produtoId = newProduct(0, { tributacaoId: "normal" }),
) {
  const produtos = lines.map((line) => ({ produtoId, ...line }));
  const { pedido } = await ask("POST", "/pedidos", { pedido: { tipo: "ped", pessoa: rita, produtos, ...more } });
  return pedido.id!;
}
const readNote = async (id = "") => (await ask<{ nfe: NfeJson }>("GET", `/nfe/${id}`)).nfe;
/**
 * Issues a single note for all the given sales. The answer is an order that carries just the
 * note's id, so the note itself is read with a second request.
 */
async function note(...ids: string[]): Promise<NfeJson> {
  const { pedido } = await ask("POST", "/pedidos/gera-nf", { ids, tipo: "nfe" });
  return readNote(pedido.nfeId);
}
/**
 * Takes the position of the line within the sale, not its id, which is looked up in the stored
 * order. It creates the return and finishes it at once; the answer comes from the second request,
 * so it already shows what finishing has set, such as a customer's note that was found.
 */
async function giveBack(pedidoId: string, line: number, quantidade: number): Promise<DevolucaoJson> {
  const itens = [{ vendaItemId: order(pedidoId).produtos![line]!.id, quantidade }];
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId,
    itens,
  });
  return (await ask<{ devolucao: DevolucaoJson }>("POST", `/devolucao/${devolucao.id}/finaliza`)).devolucao;
}
/**
 * Rejects if the return needs no note, which one of the tests below relies on.
 */
async function noteBack({ id }: DevolucaoJson): Promise<NfeJson> {
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", `/devolucao/${id}/nfe`);
  return readNote(devolucao.nfeId);
}

// Each entry of "back" is one return, and the total at the same position is what it must come to.
// In the second case 2 × 329 − 61.39 leaves 596.61, which two pieces can't share evenly: the first
// return gets 298.31 and the second 298.30, so that together they give back exactly what was paid.
it.each<[what: string, lines: Line[], discount: number, back: [line: number, quantity: number][], totals: number[]]>([
  [
    "another price of the same product",
    [
      { quantidade: 6, valorUnitario: 38.9 },
      { quantidade: 4, valorUnitario: 25 },
    ],
    0,
    [[1, 4]],
    [100],
  ],
  [
    "the odd cent of a discount",
    [{ quantidade: 2, valorUnitario: 329 }],
    61.39,
    [
      [0, 1],
      [0, 1],
    ],
    [298.31, 298.3],
  ],
  [
    "a free piece",
    [
      { quantidade: 10, valorUnitario: 229 },
      { quantidade: 1, valorUnitario: 229, descontoValor: 229 },
    ],
    0,
    [[1, 1]],
    [0],
  ],
])("the note of a return says the price of its own line: %s", async (_, lines, descontoValor, back, totals) => {
  const id = await sell(lines, { descontoValor });
  await pay(id);
  await note(id);
  // One return is finished and noted before the next is made, as the second must get what the
  // first has left over.
  for (const [index, [line, quantity]] of back.entries()) {
    const made = await giveBack(id, line, quantity);
    const { situacao, total, valorIcms, produtos } = await noteBack(made);
    // A total or tax missing from the JSON counts as zero, which is what the free piece must come
    // to. The tax is 18% of the discounted total, rounded to cents: 298.31 gives 53.70.
    expect([situacao, made.total, total ?? 0, valorIcms ?? 0]).toEqual([
      "AUTORIZADA",
      totals[index],
      totals[index],
      Math.round(totals[index]! * 18) / 100,
    ]);
    // The unit price stays that of the sale, 329 in the discount case, although the total is
    // lower.
    expect(produtos![0]!.valorUnitario).toBe(lines[line]!.valorUnitario);
  }
});

it("of a note for two orders, each return takes the items of its own order", async () => {
  // Both sales share this product, so the product alone can't tell whose line is meant.
  const product = newProduct(0, { tributacaoId: "normal" });
  const ids = [
    await sell([{ quantidade: 2, valorUnitario: 44.1 }], {}, product),
    await sell([{ quantidade: 4, valorUnitario: 40 }], {}, product),
  ];
  for (const id of ids) await pay(id);
  await note(...ids);
  // The later sale comes back first, so taking the note's lines simply in their order would give
  // wrong totals: 4 × 40 is 160, and 2 × 44.10 is 88.20. The returns are made one after the other,
  // and only their notes are requested together.
  const totals = [await giveBack(ids[1]!, 0, 4), await giveBack(ids[0]!, 0, 2)].map(noteBack);
  expect((await Promise.all(totals)).map(({ total }) => total)).toEqual([160, 88.2]);
});

it("a note that is issued later bears what the customer has kept, and only that comes back with a note", async () => {
  // 3 × 10 − 10 leaves 20 for three pieces. One piece comes back for 6.67 before there is a note,
  // so the note bears two pieces and 13.33.
  const id = await sell([{ quantidade: 3, valorUnitario: 10 }], { descontoValor: 10 });
  await pay(id);
  const first = await giveBack(id, 0, 1);
  const sold = await note(id);
  expect([first.total, sold.total, sold.produtos!.map(({ quantidade }) => quantidade), sold.totalPago]).toEqual([
    6.67,
    13.33,
    [2],
    13.33,
  ]);
  const rest = await giveBack(id, 0, 2);
  expect((await noteBack(rest)).total).toBe(13.33);
  // This piece was never on the sale's note, so there is nothing for a note of its return to take
  // back.
  await expect(noteBack(first)).rejects.toThrow("não precisa de nota");
});

it("whoever issues notes hears once what came back without one, and the cashier who takes goods back issues it", async () => {
  const id = await sell([{ quantidade: 2, valorUnitario: 10 }]);
  await pay(id);
  await note(id);
  const made = await giveBack(id, 0, 1);
  const told = () => inboxOf(ana, ana.user.id!).filter(({ title }) => title?.endsWith("a nota")).length;
  // On the day of the return itself nobody is told yet.
  tellMissingNotes(ana);
  expect(told()).toBe(0);
  const yesterday = new Date(Date.now() - 86_400_000).toISOString();
  // Moves the end of the return one day back in the store, as no request is used here to set it.
  // The two runs that follow must leave a single message.
  returns(ana).update(made.id!, { ...returns(ana).get(made.id!), dataHoraFinalizacao: yesterday });
  for (const _ of [1, 2]) tellMissingNotes(ana);
  expect(told()).toBe(1);

  const orgs = { loja: memberOf("loja", "cashier") };
  const caio = shop.system.users.create({ name: "Caio", email: "caio@x.example", username: "caio", orgs });
  // Works on the same store as the other user, but with the rights of a cashier only.
  const { devolucao } = await shop.call<{ devolucao: DevolucaoJson }>(
    new Context(ana.store, { user: caio, orgId: "loja" }),
    "POST",
    `/devolucao/${made.id}/nfe`,
  );
  expect(devolucao.nfeSituacao).toBe("AUTORIZADA");
});

it("says before the end that the note needs an address, which only the customer knows", async () => {
  // Registered without an address, which is what the warning is about.
  const person = ana.records(PersonSchema).create({ name: "Nina Reis", cpfCnpj: "52998224725" });
  const nina = { id: person.id, nome: person.name, cpfCnpj: person.cpfCnpj };
  const id = await sell([{ quantidade: 1, valorUnitario: 10 }]);
  await pay(id);
  await note(id);
  const itens = [{ vendaItemId: order(id).produtos![0]!.id, quantidade: 1 }];
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: id,
    itens,
  });
  const told = async () =>
    (await ask<{ avisos?: string[] }>("GET", `/devolucao/${devolucao.id}/reembolso`)).avisos ?? [];
  expect(await told()).toEqual([]);
  // Swaps the person in the stored return only. The sale was made to another customer, for whom
  // there was no warning.
  returns(ana).update(devolucao.id!, { ...returns(ana).get(devolucao.id!), pessoa: nina });
  expect(await told()).toEqual([expect.stringContaining("precisa do endereço de Nina Reis")]);
  // Typed into the return, it serves the note, also where the cashier may not change the register.
  const address = {
    endCep: "30112010",
    endEndereco: "Rua Pernambuco",
    endNumero: "850",
    endBairro: "Savassi",
    endCidade: "Belo Horizonte",
    endCidadeCodigo: "3106200",
    endUf: "MG",
  };
  // The mask names only the person. The register still has no address, so the warning can only go
  // away because of the one in the return.
  await ask("PUT", `/devolucao/${devolucao.id}`, {
    id: devolucao.id,
    devolucao: { pessoa: { ...nina, ...address } },
    updateMask: { paths: ["pessoa"] },
  });
  expect(await told()).toEqual([]);
  await ask("POST", `/devolucao/${devolucao.id}/finaliza`);
  const done = await ask<{ devolucao: DevolucaoJson }>("POST", `/devolucao/${devolucao.id}/nfe`);
  expect(done.devolucao.nfeSituacao).toBe("AUTORIZADA");
});

it("a kit whose note lists its parts comes back as the same parts, at what was paid for it", async () => {
  const config = ana.records(ConfigSchema).get("loja");
  ana
    .records(ConfigSchema)
    .update("loja", { ...config, vendas: { ...config.vendas, tipoEmissaoProdutosCompostos: 2 } });
  const [mug, coffee] = [newProduct(0, { tributacaoId: "normal" }), newProduct(0, { tributacaoId: "normal" })];
  // The parts add up to the price of the kit: 2 × 10 + 30 = 50.
  const composicao = [
    { id: "1", itemId: mug, nome: "Caneca", quantidade: 2, valorUnitario: 10 },
    { id: "2", itemId: coffee, nome: "Café", quantidade: 1, valorUnitario: 30 },
  ];
  const kit = newProduct(0, { nome: "Kit", valorUnitario: 50, composto: true, composicao });
  const id = await sell([{ quantidade: 3, valorUnitario: 50 }], { descontoValor: 10 }, kit);
  await pay(id);
  await note(id);
  // Three kits cost 150 − 10 = 140, so one comes to 46.67 and the other two to 93.33. The notes
  // list parts instead of kits: 2 and 1 for one kit, 4 and 2 for two.
  const made = [await giveBack(id, 0, 1), await giveBack(id, 0, 2)];
  const back = [await noteBack(made[0]!), await noteBack(made[1]!)];
  expect(made.map(({ total }) => total)).toEqual([46.67, 93.33]);
  expect(back.map(({ total }) => total)).toEqual([46.67, 93.33]);
  expect(back.map(({ produtos }) => produtos!.map(({ quantidade }) => quantidade))).toEqual([
    [2, 1],
    [4, 2],
  ]);
  ana.records(ConfigSchema).update("loja", config);
});

it("goes to whom the sale's note names, whoever brings the goods back", async () => {
  const insurer = { name: "Seguradora Vale", cpfCnpj: "11444777000161" };
  const people = ana.records(PersonSchema);
  // The insurer gets an address as well, since a return's note can't do without one.
  const { id: pessoaId } = people.create({ ...insurer, address: people.get(rita.id).address });
  const id = await sell([{ quantidade: 2, valorUnitario: 450 }]);
  await pay(id);
  await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe", pessoaId });
  expect((await noteBack(await giveBack(id, 0, 1))).pessoa).toMatchObject({ cpfCnpj: insurer.cpfCnpj });
});

describe("a customer who issues his own note for what he sends back", () => {
  /** His note for so many pieces of a sale, as it comes in. */
  function sent(pedidoId: string, quantidade: number, more: NfeJson = {}): string {
    // The sale must have its own note already, because the customer's note refers to it by this
    // key.
    const { nfeChave: chave, produtos = [] } = order(pedidoId);
    const [{ produtoId, valorUnitario }] = produtos as [PedidoProdutoJson];
    const { id } = notes(ana).create({
      tipo: "nfeentrada",
      situacao: "PENDENTE",
      finalidadeEmissao: "dev",
      numero: 700 + quantidade,
      pessoa: { nome: rita.nome, cpfCnpj: rita.cpfCnpj },
      referencias: [{ id: "1", chave }],
      produtos: [{ id: newId(), produtoId, quantidade, valorUnitario, cfop: "5202" }],
      total: quantidade * valorUnitario!,
      ...more,
    });
    return id!;
  }
  const accept = async (id: string) =>
    (await ask<{ nfe: NfeJson }>("POST", "/nfe-entrada/aceitar", { id, naturezaOperacao: "Devolução de venda" })).nfe;
  // The latest event of the note tells what accepting it has led to.
  const told = ({ eventos = [] }: NfeJson) => eventos.at(-1)?.descricao;
  const sold = async () => {
    const id = await sell([{ quantidade: 10, valorUnitario: 20 }]);
    await pay(id);
    await note(id);
    return id;
  };
  // Reads the return afresh, since accepting a note or undoing that changes returns that were
  // answered earlier.
  const read = async ({ id }: DevolucaoJson) =>
    (await ask<{ devolucao: DevolucaoJson }>("GET", `/devolucao/${id}`)).devolucao;

  it("finds it with the return of the same goods, whichever came first", async () => {
    const id = await sold();
    const first = [sent(id, 2), sent(id, 3)];
    for (const one of first)
      expect(told(await accept(one))).toBe(
        `A mercadoria desta nota ainda não voltou ao estoque, e o cliente não tem crédito. Gere a devolução do pedido nº ${order(id).numero}.`,
      );
    // They come back in the opposite order to the notes, three pieces and then two, so each must
    // find its note by what it says and not by its turn.
    const back = [await giveBack(id, 0, 3), await giveBack(id, 0, 2)];
    expect(back.map(({ nfeId, nfeSituacao }) => [nfeId, nfeSituacao])).toEqual([
      [first[1], "ACEITA"],
      [first[0], "ACEITA"],
    ]);
    // "Emitir nota" makes no second one.
    await ask("POST", `/devolucao/${back[0]!.id}/nfe`);
    expect((await read(back[0]!)).nfeId).toBe(first[1]);
    expect(await outcome(ask("POST", `/devolucao/${back[0]!.id}/cancela`, { motivo: "Engano" }))).toContain(
      "Desfaça o aceite",
    );
    // Undoing the acceptance frees the return from the note again.
    await ask("POST", `/nfe-entrada/${first[1]}/desfazer-aceite`);
    expect((await read(back[0]!)).nfeId).toBe("");

    const later = await giveBack(id, 0, 4);
    expect(told(await accept(sent(id, 4)))).toBe(`Esta nota é da devolução nº ${later.numero}.`);
    expect((await read(later)).nfeSituacao).toBe("ACEITA");
  });

  it("takes one note for what came back of two sales, whichever came first, and makes no other", async () => {
    const [one, two] = [await sold(), await sold()];
    const referencias = [one, two].map((id) => ({ id, chave: order(id).nfeChave }));
    // This line names no product of the shop, only a text and five pieces: the two of one sale and
    // the three of the other, 100 in all.
    const produtos = [{ id: "1", produtoNomeNfe: "Pote", quantidade: 5 }];
    const both = () => sent(one, 5, { referencias, produtos, total: 100 });
    const back = [await giveBack(one, 0, 2), await giveBack(two, 0, 3)];
    const numbers = back.map(({ numero }) => `nº ${numero}`).join(" e ");
    const first = both();
    expect(told(await accept(first))).toBe(`Esta nota é das devoluções ${numbers}.`);
    expect((await Promise.all(back.map(read))).map(({ nfeId }) => nfeId)).toEqual([first, first]);

    const second = both();
    await accept(second);
    // Now the note was accepted first. Neither return alone makes up its five pieces, so each has
    // to be confirmed with "SIM" before it takes the note.
    const later = [await giveBack(one, 0, 2), await giveBack(two, 0, 3)];
    const issue = ({ id }: DevolucaoJson, notaDoCliente?: string) =>
      ask("POST", `/devolucao/${id}/nfe`, { notaDoCliente });
    for (const record of later) {
      expect(await outcome(issue(record))).toContain("NOTA_DO_CLIENTE");
      await issue(record, "SIM");
    }
    expect((await Promise.all(later.map(read))).map(({ nfeId }) => nfeId)).toEqual([second, second]);
    await ask("POST", `/nfe-entrada/${second}/desfazer-aceite`);
    expect((await Promise.all(later.map(read))).map(({ nfeId }) => nfeId)).toEqual(["", ""]);
  });

  it("is refused where the company's own note is valid, and asked about where it says other goods", async () => {
    const id = await sold();
    const noted = await giveBack(id, 0, 1);
    const { numero } = await noteBack(noted);
    expect(await outcome(accept(sent(id, 1)))).toContain(
      `A devolução nº ${noted.numero} já tem a NF-e ${numero}. Cancele-a, ou recuse esta nota.`,
    );
    // Says 99 where five pieces at 20 make 100, so the return does not take this note by itself.
    const other = sent(id, 5, { produtos: [{ id: "1", produtoNomeNfe: "Pote", quantidade: 5 }], total: 99 });
    await accept(other);
    const back = await giveBack(id, 0, 5);
    expect(back.nfeId).toBe("");
    const issue = (notaDoCliente?: string) => ask("POST", `/devolucao/${back.id}/nfe`, { notaDoCliente });
    expect(await outcome(issue())).toContain("NOTA_DO_CLIENTE");
    await issue("SIM");
    expect((await read(back)).nfeId).toBe(other);
  });
});

it("goods that came back before their sale was paid earn no cashback", async () => {
  const config = ana.records(ConfigSchema).get("loja");
  ana.records(ConfigSchema).update("loja", { ...config, financeiro: { cashbackPercentual: 10 } });
  const id = await sell([{ quantidade: 4, valorUnitario: 100 }]);
  const sold = await note(id);
  const dataHoraAutorizacao = new Date(Date.now() - 40 * 3_600_000).toISOString();
  notes(ana).update(sold.id!, { ...notes(ana).get(sold.id!), dataHoraAutorizacao });
  // Comes before the payment: of four pieces at 100 the customer keeps one, and 10% of that is the
  // expected 10, not 40.
  await giveBack(id, 0, 3);
  await pay(id);
  expect([order(id).situacao, findAccount(ana, rita.id)?.balance]).toEqual(["FECHADO", 10]);
  ana.records(ConfigSchema).update("loja", config);
});
