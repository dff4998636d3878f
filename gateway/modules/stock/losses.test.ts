/*
 * Runs a whole test company on a faked clock and checks the text about lost goods in the message
 * of the week. Movements are booked through moveStock and reverseStock, tellWeek then sends the
 * message, and the newest or matching text in the admin's inbox is compared. The tests share one
 * shop and must run in order: the first creates the user and the products that the others use.
 * Each later one jumps 100, 200 or 400 days ahead, so that earlier movements lie outside the 28
 * days that are told.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { NfeSchema, type NfeJson, type NfePagamentoJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { joinWeek, tellWeek } from "../../core/weekWord.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { moveStock, reverseStock } from "./shared/moveStock.ts";

let shop: TestCompanies;
beforeAll(async () => void (shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }])));
afterAll(() => shop.close());

// Each unit lost counts as 36,00 here, half of the 72 at which the products are registered; the
// expected sums are multiples of that.
it("goods that a colleague has written off stand in the word of the week, and again only when they have doubled", async () => {
  const ana = shop.as("loja.admin");
  const orgs = { loja: { orgId: "loja", groupId: "", status: "USER_STATUS_ACTIVE" as const } };
  shop.system.users.create(
    { name: "Bruno", email: "b@x.example", username: "bruno", defaultOrgId: "loja", orgs },
    "bruno",
  );
  for (const id of ["cafe", "cha", "mel"]) ana.records(ProdutoSchema).create({ nome: id, valorUnitario: 72 }, id);
  // The line is "1" in every movement, so a new document number is what keeps one movement apart
  // from the next.
  let document = 0;
  const moves = (produtoId: string, quantidade: number, origem: "AJUSTE" | "MANUAL" = "AJUSTE") =>
    moveStock(shop.as("bruno"), { origem, origemId: String(document++) }, [{ lineId: "1", produtoId, quantidade }]);
  const told: (string | undefined)[] = [];
  const start = Date.now();
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  // Sends the word of a week one day after its start and keeps the line about losses from the
  // newest message. If nothing new was sent, the line of the earlier message is found again.
  // Movements booked after a call carry the day that this call has set.
  const week = async (number: number) => {
    vi.setSystemTime(start + number * 7 * 86_400_000 + 86_400_000);
    await tellWeek(ana);
    told.push(/^Baixas.*/m.exec(inboxOf(ana, "loja.admin").at(-1)?.body ?? "")?.[0]);
  };
  // An entry at next to nothing makes nothing cheap.
  const entry = { lineId: "1", produtoId: "cha", quantidade: 9, custoUnitario: 0.01 };
  moveStock(ana, { origem: "MANUAL", origemId: "cheap" }, [entry]);
  moves("cafe", 50);
  moves("mel", 50);
  await week(0);
  // One shelf too low, another too high; and what he has bought hides nothing.
  moves("mel", -9);
  moves("mel", 9);
  moves("cafe", 20, "MANUAL");
  // The honey came out even and the 20 bought by hand were not carried from anywhere, so only
  // these 3 count: 3 × 36 = 108,00.
  moves("cafe", -3);
  await week(1);
  // Makes 4 × 36 = 144 in all, less than twice the 108 told before, so the next expected line is
  // still the old one.
  moves("cafe", -1);
  // What was carried to another shelf is still there.
  const { id: shelf } = ana.records(EstoqueSchema).create({ nome: "Loja", situacao: "ESTOQUE_SITUACAO_ATIVO" });
  // Same person, product, day and quantity as the entry below, but another shelf: the two cancel
  // each other out.
  moves("mel", -25, "MANUAL");
  moveStock(shop.as("bruno"), { origem: "MANUAL", origemId: "carried" }, [
    { lineId: "1", produtoId: "mel", quantidade: 25, estoqueId: shelf },
  ]);
  await week(2);
  moves("cha", -3, "MANUAL");
  // What went to a place that nobody counts is gone as well.
  const places = ana.records(EstoqueSchema);
  const { id: estoqueId } = places.create({ nome: "Avarias", situacao: "ESTOQUE_SITUACAO_ATIVO" });
  moves("cafe", -1);
  moveStock(shop.as("bruno"), { origem: "AJUSTE", origemId: "avarias" }, [
    { lineId: "1", produtoId: "cafe", quantidade: 1, estoqueId },
  ]);
  // Out of use, the place no longer offsets the unit taken from the shelf. With 4 of coffee from
  // before, this one and 3 of tea, 8 × 36 = 288,00 are told, more than twice 108.
  places.update(estoqueId!, { ...places.get(estoqueId!), situacao: "ESTOQUE_SITUACAO_INATIVO" });
  await week(3);
  vi.useRealTimers();
  expect(told).toEqual([
    undefined,
    expect.stringMatching(/: Bruno R\$\s108,00$/),
    expect.stringMatching(/: Bruno R\$\s108,00$/),
    expect.stringMatching(/: Bruno R\$\s288,00$/),
  ]);
});

// Of the entries taken back, only "taken" counts: 20 × 36 = 720,00. "same day" went back on its
// own day, "twice" has a standing twin of 30 in "once", and "corrected" is offset by the 20 of
// "again" on the day it was taken back.
it("so do goods of an entry that he takes back days later, and those of a note for which nobody pays", async () => {
  const bruno = shop.as("bruno");
  const ana = shop.as("loja.admin");
  const start = Date.now() + 100 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  const entry = (origemId: string) => ({ origem: "COMPRA", origemId }) as const;
  const enter = (id: string) =>
    moveStock(ana, entry(id), [{ lineId: "1", produtoId: "cafe", quantidade: 20, custoUnitario: 36 }]);
  for (const id of ["taken", "corrected", "same day"]) enter(id);
  const enterMany = (id: string) =>
    moveStock(ana, entry(id), [{ lineId: "1", produtoId: "cafe", quantidade: 30, custoUnitario: 36 }]);
  for (const id of ["once", "twice"]) enterMany(id);
  reverseStock(bruno, entry("same day"));
  vi.setSystemTime(start + 86_400_000);
  reverseStock(bruno, entry("taken"));
  reverseStock(bruno, entry("twice"));
  vi.setSystemTime(start + 2 * 86_400_000);
  reverseStock(bruno, entry("corrected"));
  enter("again");
  // Sends out 5 units with a note. Of the three below only the one marked as without payment is
  // expected to count, 5 × 36 = 180,00; the others have a payment or come from an order.
  const leave = (pagamentos: NfePagamentoJson[], more: NfeJson = {}) => {
    const note = ana
      .records(NfeSchema)
      .create({ tipo: "nfe", tipoOperacao: "s", pagamentos, userId: "bruno", ...more });
    const line = { lineId: "1", produtoId: "cafe", quantidade: -5 };
    moveStock(bruno, { origem: "NFE", origemId: note.id! }, [line]);
  };
  leave([{ tipoPagamento: "SEM PAGAMENTO", valor: 0 }]);
  leave([{ tipoPagamento: "PIX", valor: 300 }]);
  leave([], { origens: ["pedido:1"] });
  vi.setSystemTime(start + 7 * 86_400_000);
  await tellWeek(ana);
  vi.useRealTimers();
  // The inbox still holds the messages of the test before, so the one wanted is found by its date.
  const { body } = inboxOf(ana, "loja.admin").find(
    ({ createdAt = "" }) => Date.parse(createdAt) > start + 6 * 86_400_000,
  )!;
  expect(body).toMatch(/^Entradas desfeitas em outro dia, .*: Bruno R\$\s720,00$/m);
  expect(body).toMatch(/^Saídas por notas sem pagamento .*: Bruno R\$\s180,00$/m);
});

it("what a word of the week would have told that failed half way stands in the next one", async () => {
  const ana = shop.as("loja.admin");
  let fails = true;
  // Nothing here takes this text out of the word again, so fails has to be false before the next
  // test sends one.
  joinWeek({
    permission: "vendas.pedido.estorno",
    textOf: () => {
      if (fails) throw new Error("half way");
      return "";
    },
  });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 200 * 86_400_000 });
  const line = { lineId: "1", produtoId: "cafe", quantidade: -10 };
  moveStock(shop.as("bruno"), { origem: "AJUSTE", origemId: "half way" }, [line]);
  vi.setSystemTime(Date.now() + 86_400_000);
  await expect(tellWeek(ana)).rejects.toThrow("half way");
  fails = false;
  await tellWeek(ana);
  vi.useRealTimers();
  // 10 × 36 = 360,00 must still be told after the failed attempt.
  expect(inboxOf(ana, "loja.admin").map(({ body }) => body)).toContainEqual(
    expect.stringMatching(/: Bruno R\$\s360,00$/m),
  );
});

it("what comes beyond a month that was told adds up once, though it stands in four of them", async () => {
  const ana = shop.as("loja.admin");
  const start = Date.now() + 400 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(ana);
  const told: boolean[] = [];
  // The first week tells 3 × 36 = 108. The second makes 5 × 36 = 180, which is not yet double, and
  // the last two add nothing, so only the first message may name him. A quantity of 0 books no
  // movement.
  for (const [week, quantidade] of [-3, -2, 0, 0].entries()) {
    vi.setSystemTime(start + (7 * week + 1) * 86_400_000);
    const line = { lineId: "1", produtoId: "cafe", quantidade };
    if (quantidade) moveStock(shop.as("bruno"), { origem: "AJUSTE", origemId: `beyond ${week}` }, [line]);
    vi.setSystemTime(start + 7 * (week + 1) * 86_400_000);
    const before = inboxOf(ana, "loja.admin").length;
    await tellWeek(ana);
    told.push(
      inboxOf(ana, "loja.admin")
        .slice(before)
        .some(({ body }) => /^Baixas.*Bruno/m.test(body!)),
    );
  }
  vi.useRealTimers();
  expect(told).toEqual([true, false, false, false]);
});
