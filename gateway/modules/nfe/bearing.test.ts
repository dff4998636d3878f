/** One sale has one note for its goods, and what that note bore comes back once. */
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import type { DevolucaoJson, ItensPedidoResponseJson } from "#schema/devolucao/devolucao_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { startClock } from "../../core/starting.ts";
import { outcome } from "../../core/testCompanies.ts";
import {
  ana,
  ask,
  cancelNote,
  change,
  closeShop,
  deliver,
  end,
  free,
  giveBack,
  issueDraft,
  link,
  newProduct,
  note,
  openShop,
  order,
  pay,
  readNote,
  replace,
  returnNote,
  rita,
  sefazIs,
  sell,
  sellPaid,
  send,
} from "../logistics/testGoods.ts";

let pote: string;
beforeAll(openShop);
afterAll(closeShop);
beforeEach(() => void (pote = newProduct(20)));

it("a sale has one note, of whatever kind: the first one that is sent", async () => {
  const id = await sellPaid(pote, 2);
  const draft = await note(id, "nfe", true);
  const nfce = await note(id, "nfce");
  expect((await readNote(nfce, "nfce")).situacao).toBe("AUTORIZADA");
  expect(await issueDraft(draft)).toContain(
    'já tem a NFC-e 1. Se o cliente precisa de NF-e, abra a NFC-e e use "NF-e de reimpressão"',
  );
  expect(await outcome(note(id, "nfe"))).toContain("NF-e de reimpressão");
  expect([order(id).nfceSituacao, await note(id, "nfce")]).toEqual(["AUTORIZADA", nfce]);

  const other = await sellPaid(pote, 1);
  await note(other, "nfe");
  expect(await outcome(note(other, "nfce"))).toContain("cancele-a antes");
  await cancelNote(order(other).nfeId!);
  expect(await outcome(note(other, "nfce"))).toBe("done");
});

it("while the authority is silent, the sale gets no other note", async () => {
  const id = await sellPaid(pote, 1);
  sefazIs("silent");
  const nfe = await note(id, "nfe");
  sefazIs("ok");
  expect((await readNote(nfe)).situacao).toBe("PENDENTE");
  expect(await outcome(note(id, "nfce"))).toContain("espera a resposta da SEFAZ. Não emita outra nota");
  // What was printed for the customer bears the goods, also when the authority rejects it later.
  const offline = await sellPaid(pote, 1);
  sefazIs("down");
  await note(offline, "nfce");
  sefazIs("ok");
  expect(await outcome(note(offline, "nfe"))).toContain("NF-e de reimpressão");
});

it("goods come onto a sale's note by the sale alone", async () => {
  const id = await sell(pote, 2);
  const nfe = await note(id, "nfe", true);
  const more = { produtoId: newProduct(5), quantidade: 3 };
  expect(await outcome(ask("POST", "/nfe/produtos", { nfeId: nfe, produto: more }))).toContain(
    "Inclua o produto na venda",
  );
  const [item] = (await readNote(nfe)).produtos!;
  await ask("PUT", `/nfe/produtos/${item!.id}`, { nfeId: nfe, id: item!.id, produto: { ...item, quantidade: 3 } });
  expect(await issueDraft(nfe)).toContain('De "Pote" a nota tem 3, e foram vendidos 2');
  await change(id, 5);
  expect([await issueDraft(nfe), (await readNote(nfe)).total, free(pote)]).toEqual(["done", 50, 15]);
});

it("a note with a part of the goods is not sent: the others would never get one", async () => {
  const id = await sell(pote, 3);
  const nfe = await note(id, "nfe", true);
  const [item] = (await readNote(nfe)).produtos!;
  await ask("PUT", `/nfe/produtos/${item!.id}`, { nfeId: nfe, id: item!.id, produto: { ...item, quantidade: 1 } });
  expect(await issueDraft(nfe)).toContain("faça um pedido para cada entrega");
  await change(id, 1);
  expect([await issueDraft(nfe), (await readNote(nfe)).total]).toEqual(["done", 10]);
});

it("goods of a consumer note and of the full one in its place come back by their sale alone, for what was paid", async () => {
  const id = await sell(pote, 3);
  await ask("PUT", `/pedidos/${id}`, { pedido: { descontoValor: 10 }, updateMask: { paths: ["desconto_valor"] } });
  await pay(id);
  const nfce = await note(id, "nfce");
  const full = await replace(nfce);
  await issueDraft(full);
  for (const refused of [await returnNote(nfce, 1, "nfce"), await returnNote(full, 1)])
    expect(refused).toContain("DEVOLUCAO_PELA_VENDA");
  const totals: unknown[] = [];
  for (let piece = 0; piece < 3; piece++) {
    const itens = [{ vendaItemId: order(id).produtos![0]!.id, quantidade: 1 }];
    const made = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
      pedidoId: id,
      itens,
    });
    await ask("POST", `/devolucao/${made.devolucao.id}/finaliza`);
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", `/devolucao/${made.devolucao.id}/nfe`);
    totals.push((await readNote(devolucao.nfeId!)).total);
  }
  expect([totals, free(pote)]).toEqual([[6.67, 6.67, 6.66], 20]);
  // A copy of the return's note would bring the goods once more.
  const { nfeList } = await ask<{ nfeList: NfeJson[] }>("POST", "/nfe/list", {
    filter: { conditions: [{ fieldName: "produtos[*].produtoId", value: pote }] },
  });
  const back = nfeList.find(({ finalidadeEmissao }) => finalidadeEmissao === "dev")!;
  const copy = (await ask<{ nfe: NfeJson }>("POST", `/nfe/${back.id}/duplicar`)).nfe.id!;
  expect([await issueDraft(copy), free(pote)]).toEqual([expect.stringContaining("Gere a devolução pela venda"), 20]);
});

it("what was weighed for a round price comes back whole, although notes round its quantity", async () => {
  for (const [valorUnitario, quantity, total] of [
    [37.9, 0.527704, 20],
    [899.9, 0.0295477, 26.59],
  ] as const) {
    const id = await sellPaid(newProduct(20, { un: "KG", valorUnitario }), quantity);
    await note(id, "nfce");
    await giveBack(id, quantity);
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", `/devolucao/${order(id).devolucaoId}/nfe`);
    expect(await readNote(devolucao.nfeId!)).toMatchObject({ situacao: "AUTORIZADA", total });
  }
});

it("the note of a return names the one with which the goods went out, and waits for it", async () => {
  const id = await sellPaid(pote, 2);
  sefazIs("silent");
  await note(id, "nfce");
  await giveBack(id, 1);
  const noted = () => outcome(ask("POST", `/devolucao/${order(id).devolucaoId}/nfe`));
  expect(await noted()).toContain("ainda espera a resposta da SEFAZ");
  sefazIs("ok");
  await startClock(ana.store)();
  expect([order(id).nfceSituacao, await noted()]).toEqual(["AUTORIZADA", "done"]);
});

it("while a note is being cancelled, nothing that left with it gets a note of return", async () => {
  const id = await sellPaid(pote, 2);
  const nfe = await note(id, "nfe");
  await giveBack(id, 1);
  const both = [cancelNote(nfe), outcome(ask("POST", `/devolucao/${order(id).devolucaoId}/nfe`))];
  expect(await Promise.all(both)).toEqual(["done", expect.stringContaining("O cancelamento da NF-e")]);
});

it("what has come back whole gets no full note, also where that was made before", async () => {
  const id = await sellPaid(pote, 2);
  const nfce = await note(id, "nfce");
  const draft = await replace(nfce);
  await giveBack(id, 2);
  expect(await issueDraft(draft)).toContain("já foi devolvido");
  await ask("DELETE", `/nfe/${draft}`);
  expect(await outcome(replace(nfce))).toContain("já foi devolvido");
});

it("a copy of a full note stands for the same consumer note, and waits until the first is cancelled", async () => {
  const nfce = await note(await sellPaid(pote, 2), "nfce");
  const full = await replace(nfce);
  await issueDraft(full);
  const { nfe: copy } = await ask<{ nfe: NfeJson }>("POST", `/nfe/${full}/duplicar`);
  expect(await issueDraft(copy.id!)).toContain("no lugar dela");
  expect([await cancelNote(full), await issueDraft(copy.id!), free(pote)]).toEqual(["done", "done", 18]);
});

it("a note stands while its goods are away", async () => {
  const id = await sell(pote, 2);
  const nfe = await note(id, "nfe");
  const road = await send(id, 2);
  expect(await cancelNote(nfe)).toContain("estão na rua");
  await end(road);
  expect(await cancelNote(nfe)).toBe("done");
  const brought = await sell(pote, 1);
  const paper = await note(brought, "nfe");
  await deliver(await send(brought, 1), brought);
  expect(await cancelNote(paper)).toContain("Gere a nota de devolução");
});

it("a note is tied to the sale of its own goods alone", async () => {
  const typed = async (quantidade: number) => {
    const nfe = { pessoa: { ...rita, endCidadeCod: "3106200" }, produtos: [{ produtoId: pote, quantidade }] };
    const { id } = (await ask<{ nfe: NfeJson }>("POST", "/nfe", { nfe })).nfe;
    await issueDraft(id!);
    return id!;
  };
  const seven = await typed(7);
  expect(free(pote)).toBe(13);
  expect(await link(await sell(newProduct(5), 1), seven)).toContain("Só se vincula a nota das mesmas mercadorias");
  const { pedido: others } = await ask("POST", "/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { nome: "Ana Reis", cpfCnpj: "52998224725" },
      produtos: [{ produtoId: pote, quantidade: 7 }],
    },
  });
  expect([await link(others.id!, seven), free(pote)]).toEqual([expect.stringContaining("é de Rita Souza"), 6]);
  const own = await sell(pote, 2);
  expect(free(pote)).toBe(4);
  const two = await typed(2);
  expect([free(pote), await link(own, two), free(pote)]).toEqual([2, "done", 4]);
  expect(await link(own, seven)).toContain("já tem a NF-e");
});

it("a note of two sales tells their lines apart, however other programs have numbered them", async () => {
  const numbered = async (quantidade: number) => {
    const produtos = [{ id: "1", produtoId: pote, quantidade }];
    return (await ask("POST", "/pedidos", { pedido: { tipo: "ped", pessoa: rita, produtos } })).pedido.id!;
  };
  const sales = [await numbered(2), await numbered(3)];
  const nfe = await note(sales, "nfe", true);
  await change(sales[1]!, 4);
  const quantities = (await readNote(nfe)).produtos!.map(({ quantidade }) => quantidade);
  expect([quantities, await issueDraft(nfe), free(pote)]).toEqual([[2, 4], "done", 14]);
  for (const id of sales) await pay(id);
  expect([await giveBack(sales[0]!, 1), free(pote)]).toEqual(["done", 15]);
  const { itens = [] } = await ask<ItensPedidoResponseJson>("POST", "/devolucao/itens-pedido", { pedidoId: sales[1] });
  expect(itens[0]?.quantidadeDisponivel).toBe(4);
});
