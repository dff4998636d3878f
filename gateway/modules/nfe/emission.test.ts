/*
 * Drives the issuing, cancelling, voiding and returning of fiscal notes through the routes,
 * against a tax authority whose answers the tests switch between ok, silent, down and refusing.
 * One company is built once and shared by the whole run, so notes, numbers and register entries of
 * one test are seen by the next: tests compare numbers relatively and put back the configuration
 * they change. Most of them type a note, alter it by route or directly in the record store, issue
 * it and read the result. Refusals are compared as text through outcome, which says "done" on
 * success.
 */
import "../../core/zone.ts";
import "../settings/config.rules.ts";
import "./emission.rules.ts";
import "./nfe.rules.ts";
import "./returns.rules.ts";
import "./stockCorrection.rules.ts";
import "./voiding.rules.ts";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import {
  InutilizacaoSchema,
  type InutilizacaoJson,
  type ListNumerosFaltantesResponseJson,
} from "#schema/inutilizacao/inutilizacao_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { StockMovementSchema } from "#schema/stockmovement/stock_movement_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { accessKeyDigit, isValidAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { inboxOf } from "../../core/notifications.ts";
import { workOfMinute } from "../../core/starting.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { seal } from "../../core/vault.ts";
import { issue, pack } from "../settings/shared/certificateSamples.ts";
import { installCertificate } from "../settings/shared/installedCertificate.ts";
import { cancelOrder } from "../orders/shared/cancel.ts";
import { orders } from "../orders/shared/orders.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { remember, sefaz } from "./shared/authority.ts";
import { beforeCancellingNote, settleCancellations } from "./shared/cancellation.ts";
import { clearNumbers, followUp, unusedNumbers } from "./shared/emission.ts";
import { notes } from "./shared/notes.ts";
import { xmlOf } from "./shared/noteXml.ts";
import { orderOrigin } from "./shared/noteSales.ts";
import { readXmlFile } from "./shared/xmlFiles.ts";

/**
 * Spread into both the company and the buyer, so a sale stays within one state unless a test
 * overrides endUf. The CFOP expectations beginning with 5 or 6 rest on that.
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
 * The tax number is written with its punctuation here, while destinatarioVisto and the authority's
 * records use the bare digits. Tests that pass both forms rely on the two being compared as the
 * same recipient.
 */
const buyer = { nome: "Mercearia Boa Esperança", cpfCnpj: "11.444.777/0001-61", endCidadeCod: "3106200", ...address };
/**
 * Two pieces at 50 make the total of 100 that many tests expect, so changing quantity or price
 * here breaks their numbers. The taxes are typed by hand; the test in which a tax profile has to
 * decide replaces impostos by an empty object.
 */
const item = {
  produtoNomeNfe: "Queijo canastra",
  quantidade: 2,
  valorUnitario: 50,
  un: "UN",
  ncm: "04069020",
  cfop: "5102",
  impostos: { manual: true, icms: { origem: "0", cst: "102" }, pis: { cst: "49" }, cofins: { cst: "49" } },
};

let companies: TestCompanies;
/**
 * A function and not a constant, because companies has no value until beforeAll has run. It asks
 * for the context anew at each use.
 */
const admin = () => companies.as("shop.admin");
/**
 * The type argument tells the compiler what the route answers and is not checked at run time.
 * Without one, the answer is taken to hold a note under nfe.
 */
const ask = <T = { nfe: NfeJson }>(verb: string, path: string, body?: object) =>
  companies.call<T>(admin(), verb, path, body);
/**
 * Without a name this switches the usual authority alone. The contingency authority, sefaz-svc, is
 * a counterpart of its own and goes on answering after be("down"), which the outage test needs.
 */
const be = (mode: "ok" | "silent" | "down", name = "sefaz") =>
  switchCounterpart(companies.store, name, { mode, seconds: 0 });

beforeAll(() => {
  companies = makeTestCompanies(
    [
      {
        id: "shop",
        name: "Loja",
        cpfCnpj: "12345678000195",
        ie: "0623079040081",
        simples: true,
        endCidadeCodigo: "3106200",
        ...address,
      },
    ],
    findRoute,
  );
  const context = admin();
  // The order matters: the certificate and the sealed code below both go into the company's store,
  // which exists once makeTestCompanies has returned. Without them the company could not be set up
  // for signing notes and for consumer notes.
  installCertificate(context, pack([issue()]), "senha-a1");
  const config = newConfig();
  // The record gets the company's own id, "shop", as its key. Tests that change the tax regime
  // fetch it by that id and write the same object back afterwards.
  context.records(ConfigSchema).create(
    {
      ...config,
      nome: "Loja",
      dfe: {
        ...config.dfe,
        regimeTributario: "SIMPLES",
        nfceConfig: { csc: seal(companies.store, "settings", "SEGREDO"), cscId: "1" },
      },
    },
    "shop",
  );
});
// A test may end with an authority silent, down or refusing, and the store outlives it. Both
// counterparts are therefore reset before each test, not just the one that be switches by default.
beforeEach(() => (be("ok"), be("ok", "sefaz-svc")));
afterAll(() => companies.close());

/**
 * Makes a draft in two requests: first the header, then one product line that refers to the new
 * note's id. A full note gets the buyer above, a consumer note an empty person. The fields in
 * change override those of item, so typed("nfe", { ncm: "" }) gives a note that is complete but
 * for its NCM.
 */
async function typed(path = "nfe", change: object = {}): Promise<string> {
  const { nfe } = await ask("POST", `/${path}`, {
    nfe: { pessoa: path === "nfe" ? buyer : {}, naturezaOperacao: "VENDA" },
  });
  await ask("POST", `/${path}/produtos`, { nfeId: nfe.id, produto: { ...item, ...change } });
  return nfe.id!;
}
/**
 * Sends no total or recipient as seen on the screen, so the comparison with them is left to the
 * tests that pass these themselves. A refusal rejects the promise; callers who expect one wrap the
 * call in outcome.
 */
const emit = (id: string, path = "nfe") => ask("POST", `/${path}/${id}/emitir`);
const read = async (id: string, path = "nfe") => (await ask("GET", `/${path}/${id}`)).nfe;

describe("issuing", () => {
  it("sends no other note than the one on the screen, also when a tax profile or the recipient has changed", async () => {
    const context = admin();
    const [configs, profiles] = [context.records(ConfigSchema), context.records(TributacaoSchema)];
    const config = configs.get("shop");
    // The regime is changed for this test alone and written back in its last line. Later tests
    // expect the SIMPLES setting from the shared record.
    configs.update("shop", { ...config, dfe: { ...config.dfe, regimeTributario: "NORMAL" } });
    const profile = profiles.create({ nome: "Industrializado", cfopSaida: "5102" });
    const { id: produtoId } = context
      .records(ProdutoSchema)
      .create({ nome: "Queijo", ncm: "04069020", tributacaoId: profile.id });
    const id = await typed("nfe", { produtoId, impostos: {} });
    // This is what the person had on the screen when asking: total and recipient. Each attempt
    // below sends both, with one of them changed where the test needs a mismatch.
    const seen = { totalVisto: 100, destinatarioVisto: "11444777000161" };
    const issue = (change: object) => outcome(ask("POST", `/nfe/${id}/emitir`, { ...seen, ...change }));
    expect(await issue({ destinatarioVisto: "12345678000195" })).toContain("agora é para Mercearia Boa Esperança.");
    profiles.update(profile.id!, { ...profile, ipiAliquota: 10 });
    // The profile now adds 10 percent of IPI to goods worth 100, so the note comes to 110 while
    // the request still says 100. The \s in the pattern also matches a non-breaking space, which
    // currency formatting may put after R$.
    expect(await issue({})).toMatch(/agora soma R\$\s110,00, e não R\$\s100,00/);
    // It shows what it would go out with, and is no longer refused for that.
    expect((await read(id)).total).toBe(110);
    // Checks just that the mismatch is gone once the new total is sent. It leaves open whether the
    // note is refused for another reason.
    expect(await issue({ totalVisto: 110 })).not.toContain("CHANGED_MEANWHILE");
    configs.update("shop", config);
  });

  it("authorises a typed note, whose numbers follow without gaps", async () => {
    // The elements of an array literal are evaluated in order, and each await finishes before the
    // next note is typed. That makes it certain which of the two gets the lower number.
    const [first, second] = [(await emit(await typed())).nfe, (await emit(await typed())).nfe];
    expect(first).toMatchObject({ situacao: "AUTORIZADA", total: 100, serie: 1, tipoAmbiente: "2" });
    expect(isValidAccessKey(first.chave!)).toBe(true);
    expect(second.numero).toBe(first.numero! + 1);
    const id = await typed();
    // The same line id is posted twice. With the line that typed has already added, the note must
    // end with two lines and not three: a repeated post replaces its line, so sending it again
    // after a lost answer does no harm.
    for (let i = 0; i < 2; i++) await ask("POST", "/nfe/produtos", { nfeId: id, produto: { ...item, id: "line" } });
    expect((await read(id)).produtos).toHaveLength(2);
    const { xmlAutorizacao = "" } = await read(first.id!);
    expect(xmlAutorizacao).toContain("<cStat>100</cStat>");
    expect(xmlAutorizacao).toContain(`Id="NFe${first.chave}"`);
  });

  it("states the goods in the unit by which they are taxed, where the product tells how many of it one piece holds", async () => {
    const product = { nome: "Caixa de mel", un: "CX", unTrib: "KG", ncm: "04090000" };
    // Issues one note for a product whose taxed unit is KG and picks the unit, quantity and price
    // for taxation out of the authorised XML. The unit on the line may differ from that of the
    // product, which is what the last case uses.
    const taxed = async (factor: number, un: string) => {
      const { id: produtoId } = admin()
        .records(ProdutoSchema)
        .create({ ...product, fatorConversaoUnidadeTrib: factor });
      const id = await typed("nfe", { produtoId, un, valorUnitario: 300 });
      await emit(id);
      const { xmlAutorizacao = "" } = await read(id);
      return ["uTrib", "qTrib", "vUnTrib"].map((name) => new RegExp(`<${name}>(.*?)<`).exec(xmlAutorizacao)?.[1]);
    };
    // Two boxes at 300 are worth 600. With 6 KG in each they become 12 KG, and 600 / 12 gives 50
    // per KG: the value stays and only its expression changes.
    expect(await taxed(6, "CX")).toEqual(["KG", "12", "50"]);
    // No factor, and one that holds for another unit.
    expect(await taxed(0, "CX")).toEqual(["CX", "2", "300"]);
    // The factor of 6 belongs to the product's unit CX. A line sold by PT cannot use it, so its
    // own unit, quantity and price are repeated.
    expect(await taxed(6, "PT")).toEqual(["PT", "2", "300"]);
  });

  it("comes to the same total where the goods were weighed more exactly than notes can say", async () => {
    // 0.0295477 times 899.9 is 26.58998, hence 26.59. Had the quantity first been cut to four
    // decimals, 0.0295 would give 26.55, so the line's value has to come from the exact weight.
    const id = await typed("nfe", { un: "KG", quantidade: 0.0295477, valorUnitario: 899.9 });
    expect((await emit(id)).nfe).toMatchObject({ situacao: "AUTORIZADA", total: 26.59 });
  });

  it("values what goes to another branch at its cost, unless somebody types something else", async () => {
    const { id: produtoId } = admin()
      .records(ProdutoSchema)
      .create({ nome: "Creme", un: "UN", ncm: "33049910", precoCusto: 7, valorUnitario: 45 });
    // The kit has no cost of its own. Its cost has to come from its parts: two pieces at 7 make 14
    // for each kit.
    const kit = { nome: "Kit", composto: true, composicao: [{ itemId: produtoId, quantidade: 2 }], valorUnitario: 80 };
    const { id: kitId } = admin().records(ProdutoSchema).create(kit);
    const typedAs = async (naturezaOperacao: string, valorUnitario: number, more = {}) => {
      const { nfe } = await ask("POST", "/nfe", { nfe: { pessoa: buyer, naturezaOperacao } });
      const produto = { ...item, produtoId, quantidade: 2, valorUnitario, ...more };
      return (await ask("POST", "/nfe/produtos", { nfeId: nfe.id, produto })).nfe;
    };
    // A price equal to the product's sale price of 45 counts as not typed and gives way to the
    // cost, 2 x 7 = 14. The 8 differs from it, so it is taken as somebody's choice: 2 x 8 = 16.
    expect([(await typedAs("TRANSFERÊNCIA", 45)).total, (await typedAs("TRANSFERÊNCIA", 8)).total]).toEqual([14, 16]);
    // Two kits at a cost of 14 each make 28. The 80 sent with the line is the kit's sale price and
    // is replaced just as the 45 was.
    expect((await typedAs("TRANSFERÊNCIA", 80, { produtoId: kitId })).total).toBe(28);
    const { id, produtos: [line] = [], total } = await typedAs("VENDA", 45);
    const change = async (more: object) => {
      const produto = { ...line, ...more };
      return (await ask("PUT", `/nfe/produtos/${line!.id}`, { nfeId: id, id: line!.id, produto })).nfe.total;
    };
    // Each change is built on the line as first read, so all of them send a price of 45. The first
    // turns the sale into a transfer and brings the cost, 14. By then the stored line is a
    // transfer at 7, so 45 is now a typed price and gives 90 again.
    expect([total, await change({ cfop: "5152" }), await change({ cfop: "5152", valorUnitario: 45 })]).toEqual([
      90, 14, 90,
    ]);
  });

  it("lets goods leave once that somebody had taken out of stock by hand", async () => {
    const context = admin();
    const { id: produtoId = "" } = context.records(ProdutoSchema).create({ nome: "Vaso", un: "UN", ncm: "69139000" });
    const exit = context.records(StockMovementSchema).create({ type: "OUTPUT", situacao: "FINALIZADA" }).id!;
    const document = { origem: "MANUAL", origemId: exit, referencia: "Saída nº 4" } as const;
    // The exit by hand takes the stock from nothing to -2. It is the starting point for the
    // figures below, each of which says whether a note has moved its goods a second time.
    moveStock(context, document, [{ lineId: "1", produtoId, quantidade: -2 }]);
    const issue = async (id: string, more = {}) =>
      outcome(ask("POST", `/nfe/${id}/emitir`, { totalVisto: 100, ...more }));
    // Both notes are for the same product and quantity as the one exit. Just one of them can claim
    // it.
    const [id, other] = [await typed("nfe", { produtoId }), await typed("nfe", { produtoId })];
    expect(await issue(id)).toContain("JA_MOVIDO: Estas mercadorias já saíram do estoque pela saída nº 4, de");
    const left = () => context.records(ProdutoSchema).get(produtoId).quantidadeEstoqueTotal;
    // With sameGoods the person confirms that the exit was for this note. It is issued and the
    // stock stays at -2.
    expect([await issue(id, { sameGoods: true }), left()]).toEqual(["done", -2]);
    // The exit is already taken by the first note, so this one is not questioned at all and moves
    // its own two pieces, from -2 to -4.
    expect([await issue(other), left()]).toEqual(["done", -4]);
    // Issued anew after a mistake, it is about the same exit; a copy for the next delivery moves its own goods.
    const { nfe: copy } = await ask("POST", `/nfe/${id}/duplicar`);
    await ask("POST", `/nfe/${id}/cancelar`, { motivoCancelamento: "Emitida com o destinatário errado" });
    // Cancelling the first note sets the exit free, so the copy is asked the same question again.
    // The copy was made before the cancellation, which shows that the claim is looked up when
    // issuing and not when copying.
    expect(await issue(copy.id!)).toContain("pela saída nº 4, de");
    // Answering with false says that these are other goods, so two more pieces leave: -4 becomes
    // -6. The cancelled note brought nothing back, since it had moved nothing itself.
    expect([await issue(copy.id!, { sameGoods: false }), left()]).toEqual(["done", -6]);
  });

  it("is refused as a complement of nothing", async () => {
    // The purpose says complement, but no reference to another note is given. This is left for the
    // authority to reject, and its rejection code has to reach the caller.
    const note = { pessoa: buyer, naturezaOperacao: "COMPLEMENTO", finalidadeEmissao: "com", produtos: [item] };
    const { nfe } = await ask("POST", "/nfe", { nfe: note });
    expect(await outcome(emit(nfe.id!))).toContain("Rejeicao 254");
  });

  it("keeps the number of a rejected note for its next try", async () => {
    // This NCM has the right form but is refused by the authority, so the note already has its
    // number when the rejection comes. An empty NCM would be stopped earlier, without a number.
    const id = await typed("nfe", { ncm: "99999999" });
    expect(await outcome(emit(id))).toBe("REJECTED: Rejeicao 778: Informado NCM inexistente [nItem:1]");
    const rejected = await read(id);
    expect(rejected).toMatchObject({ situacao: "REJEITADA", rejeicoes: [{ cstat: "778" }] });
    const [line] = rejected.produtos!;
    await ask("PUT", `/nfe/produtos/${line.id}`, { nfeId: id, id: line.id, produto: { ...line, ncm: "04069020" } });
    expect((await emit(id)).nfe).toMatchObject({ situacao: "AUTORIZADA", numero: rejected.numero });
    // The corrected note went out under the number it had, so the next note follows it directly
    // and no gap is left to be voided.
    expect((await emit(await typed())).nfe.numero).toBe(rejected.numero! + 1);
  });

  it.each(["539", "206"])(
    "takes the next number where another system has used or voided this one (%s), and the settings show it",
    async (code) => {
      const settings = async () => (await ask<{ config: ConfigJson }>("GET", "/config")).config.dfe!.nfeConfig!;
      // The number is read from the settings because the tests before this one have used an
      // unknown count of them. Everything below is relative to it.
      const { proximoNumero: next = 0 } = await settings();
      const id = await typed();
      const issuer = "12345678000195";
      // Laid out like a real access key: state, month, issuer, model 55, series 001, then the
      // number padded to nine digits. It occupies the next number under a key that differs from
      // the one our note will get.
      const foreign = `3126121234567800019555001${String(next).padStart(9, "0")}1123456780`;
      // The two codes need two situations at the authority. For 539 it already knows a note with
      // this number under the foreign key; for 206 the number has been voided there, without the
      // shop's own records telling of it.
      if (code === "539")
        remember(companies.store, {
          key: foreign,
          issuer,
          recipient: "11444777000161",
          cstat: "100",
          protocol: "1",
          at: new Date().toISOString(),
        });
      else
        await sefaz.ask(admin(), foreign, {
          kind: "void",
          issuer,
          state: "31",
          model: "55",
          series: 1,
          from: next,
          to: next,
          reason: "Número pulado",
        });
      expect(await outcome(emit(id))).toContain(`Rejeicao ${code}`);
      // The rejection itself moves the settings on, before anybody tries again. The second attempt
      // then takes next + 1 and leaves next + 2 as the one to come.
      expect((await settings()).proximoNumero).toBe(next + 1);
      expect((await emit(id)).nfe).toMatchObject({ situacao: "AUTORIZADA", numero: next + 1 });
      expect((await settings()).proximoNumero).toBe(next + 2);
      // Nobody has to void it.
      const { faltantes = [] } = await ask<ListNumerosFaltantesResponseJson>("POST", "/inutilizacoes/faltantes");
      // Gaps are reported as ranges, so looking for an entry equal to next would overlook one
      // inside a longer range. The test asks whether any range of series 1 covers it.
      expect(
        faltantes.filter(
          ({ serie, numeroInicial = 0, numeroFinal = 0 }) =>
            serie === 1 && numeroInicial <= next && next <= numeroFinal,
        ),
      ).toEqual([]);
    },
  );

  it("begins with the usual series where none is named, and gives off no more than the goods cost", async () => {
    // Here the whole note travels in the request that issues it, with no draft stored before.
    // Series 0 stands for none chosen and must become 1.
    const nota = { pessoa: buyer, naturezaOperacao: "VENDA", produtos: [item], serie: 0 };
    expect((await ask("POST", "/nfe/0/emitir", { nota })).nfe.serie).toBe(1);
    expect(await outcome(ask("POST", "/nfe/0/emitir", { nota: { ...nota, descontoValor: 500 } }))).toContain(
      "é maior que o valor (R$ 100,00)",
    );
  });

  it("issues a whole note once for each key", async () => {
    const nota = { pessoa: buyer, naturezaOperacao: "VENDA", produtos: [item] };
    const send = (idempotencyKey: string) => ask("POST", "/nfe/nova/emitir", { nota, idempotencyKey });
    // The second request repeats the key a1 and must return the first note without using a number.
    // The third note shows it: with the key a2 it gets exactly the first number plus one.
    const [first, again, other] = [await send("a1"), await send("a1"), await send("a2")];
    expect([again.nfe.numero, other.nfe.numero]).toEqual([first.nfe.numero, first.nfe.numero! + 1]);
  });

  it("writes how it was paid, though only the method is named", async () => {
    const { id: formaPagamentoId } = admin()
      .records(PaymentMethodSchema)
      .create({ nome: "Pix da loja", tipoPagamento: "PIX" });
    // The payment names the stored method by its id and says nothing of its kind. The kind, PIX,
    // has to be fetched from the register before the XML can carry the code 17.
    const nota = { pessoa: buyer, produtos: [item], pagamentos: [{ formaPagamentoId, valor: 100 }] };
    const { nfe } = await ask("POST", "/nfe/nova/emitir", { nota });
    expect((await read(nfe.id!)).xmlAutorizacao).toContain("<tPag>17</tPag>");
  });

  it("says what is missing before it uses a number", async () => {
    const id = await typed("nfe", { ncm: "" });
    expect(await outcome(emit(id))).toContain("falta o NCM");
    expect(await read(id)).toMatchObject({ situacao: "INCONSISTENTE" });
    // A note that lacks something is marked INCONSISTENTE without taking a number. Otherwise each
    // failed attempt could leave a gap in the series.
    expect((await read(id)).numero).toBeFalsy();
  });

  // Three registrations that must be accepted: a valid one written with punctuation, the word for
  // exempt, and none at all.
  it.each(["062.307.904/0081", "ISENTO", ""])(
    "waits with a state registration that cannot be, and goes out with: %s",
    async (ie) => {
      const id = await typed("nfe");
      // Writes directly into the record store, past the checks and recalculations of the routes.
      // The stored note is read anew each time, so that nothing written in between is lost.
      const write = (change: object) => notes(admin()).update(id, { ...notes(admin()).get(id), ...change });
      write({ pessoa: { ...buyer, ie: "123456789" }, transpNome: "Rápido", transpUf: "SP", transpIe: "123" });
      // Recipient and carrier are both wrong at this point, and the recipient is reported first.
      // The carrier's error shows after the recipient has been corrected.
      expect(await outcome(emit(id))).toContain("do destinatário (123456789) não é válida em MG");
      write({ pessoa: { ...buyer, ie } });
      expect(await outcome(emit(id))).toContain("da transportadora (123) não é válida em SP");
      expect((await read(id)).numero).toBeFalsy();
      // For the empty case ie && gives the empty string, so the carrier too goes out without a
      // registration. In the other two cases the carrier gets one that is valid for its state.
      write({ transpIe: ie && "110042490114" });
      expect((await emit(id)).nfe.situacao).toBe("AUTORIZADA");
    },
  );

  // The departure times are fixed, so the clock of the run must lie after the first of them and
  // more than thirty days before the second. The third case has nothing to do with time: the plate
  // is too short.
  it.each([
    [{ dataHoraSaida: "2027-03-30T15:00:00Z" }, "vem antes da emissão"],
    [{ dataHoraSaida: "2027-06-01T15:00:00Z" }, "mais de 30 dias"],
    [{ transpVeicPlaca: "AB" }, "A placa do veículo (AB)"],
  ])("says before it uses a number that the authority would refuse %o", async (header, reason) => {
    const id = await typed();
    await ask("PUT", "/nfe/update", { id, nfe: { ...(await read(id)), ...header } });
    expect(await outcome(emit(id))).toContain(reason);
    expect((await read(id)).numero).toBeFalsy();
  });
  it("wants value and day of each instalment before it uses a number", async () => {
    const id = await typed();
    // The instalment covers the whole total of 100, so its value gives no reason for a refusal.
    // What it lacks is the due day.
    await ask("POST", "/nfe/duplicatas", { nfeId: id, duplicata: { valor: 100 } });
    expect(await outcome(emit(id))).toContain("sem vencimento");
  });
  it("lets goods leave with the note where the hour typed for it has passed", async () => {
    const id = await typed();
    // This departure is no longer ahead when the note is issued, yet it is not refused like the
    // one in the table above. It is moved up to the moment of issue instead.
    await ask("PUT", "/nfe/update", { id, nfe: { ...(await read(id)), dataHoraSaida: "2027-03-31T12:00:00Z" } });
    const { xmlAutorizacao } = (await emit(id)).nfe;
    // The first element of the match is the whole text and is skipped. The pattern relies on the
    // issue time standing before the departure time in the XML.
    const [, issued, left] = /<dhEmi>(.*?)<.*<dhSaiEnt>(.*?)</.exec(xmlAutorizacao!)!;
    expect(left).toBe(issued);
  });
  it("goes out once its recipient's state registration is corrected in the register", async () => {
    const people = admin().records(PersonSchema);
    const person = people.create({ name: "Fazenda Rio Claro", cpfCnpj: buyer.cpfCnpj, ident: "123456789" });
    const id = await typed("nfe");
    // The note holds its own copy of the wrong registration and the person's id. That id is the
    // link by which the correction made later in the register finds its way into the note.
    notes(admin()).update(id, { ...notes(admin()).get(id), pessoa: { ...buyer, id: person.id, ie: "123456789" } });
    expect(await outcome(emit(id))).toContain("(123456789) não é válida");
    people.update(person.id!, { ...people.get(person.id!), ident: "0623079040081" });
    // Nobody has edited the note since the refusal. Issuing it again must fetch the corrected
    // value and also store it in the note, not just write it to the XML.
    expect((await emit(id)).nfe).toMatchObject({ situacao: "AUTORIZADA", pessoa: { ie: "0623079040081" } });
  });

  it.each(["product", "category"])("goes out once the %s has what it lacked at the first try", async (owner) => {
    const [products, categories] = [admin().records(ProdutoSchema), admin().records(CategoriaSchema)];
    const { id: categoriaId } = categories.create({ nome: `Sucos ${owner}` });
    const { id: produtoId } = products.create({
      nome: "Suco",
      un: "UN",
      valorUnitario: 9,
      situacao: "ATIVO",
      categoriaId,
    });
    // The line is stored without an NCM and points to a product that has none either, whose
    // category has none. The second attempt has to look in both places again.
    const id = await typed("nfe", { ncm: "", produtoId });
    expect(await outcome(emit(id))).toContain("falta o NCM");
    // Either source is enough on its own. In the category case the product itself still has no NCM
    // when the note goes out.
    if (owner === "product") products.update(produtoId!, { ...products.get(produtoId!), ncm: "20091100" });
    else categories.update(categoriaId!, { ...categories.get(categoriaId!), ncm: "20091100" });
    expect((await emit(id)).nfe).toMatchObject({ situacao: "AUTORIZADA", produtos: [{ ncm: "20091100" }] });
  });

  it("goes out once the register knows where its recipient lives", async () => {
    const people = admin().records(PersonSchema);
    const id = await typed("nfe");
    const { pessoa } = await read(id);
    const { id: personId = "" } = people.create({ name: "Lívia Bastos", cpfCnpj: pessoa!.cpfCnpj });
    // Replaces the whole person in the note, so the address that typed had given it is gone. Only
    // the id leads to the register entry, which has no address yet either.
    const nowhere = { id: personId, nome: "Lívia Bastos", cpfCnpj: pessoa!.cpfCnpj };
    notes(admin()).update(id, { ...notes(admin()).get(id), pessoa: nowhere });
    expect(await outcome(emit(id))).toContain("Complete o cadastro dele");
    const address = {
      address: "Rua da Bahia",
      number: "10",
      neighborhood: "Centro",
      city: "Belo Horizonte",
      cityCode: "3106200",
      state: "MG",
      zipCode: "30160010",
    };
    people.update(personId, { ...people.get(personId), address: [address] });
    expect((await emit(id)).nfe).toMatchObject({ situacao: "AUTORIZADA", pessoa: { endEndereco: "Rua da Bahia" } });
  });

  it("takes no card and no duplicata for more than it costs, and gives change for cash", async () => {
    const paid = async (more: object) => {
      const id = await typed();
      // Payments and instalments are stored without the checks of the routes, so it is the issuing
      // itself that has to notice that they exceed the total.
      notes(admin()).update(id, { ...notes(admin()).get(id), ...more });
      return outcome(emit(id));
    };
    const payments = (tipoPagamento: string) => ({ pagamentos: [{ tipoPagamento, valor: 150 }] });
    expect(await paid(payments("CARTAO CREDITO"))).toMatch(/pagamentos somam R\$\s150,00, mais que o total da nota/);
    expect(await paid({ duplicatas: [{ numero: "1", valor: 150, vencimento: "2027-05-01T12:00:00Z" }] })).toMatch(
      /duplicatas somam R\$\s150,00/,
    );
    // The same 150 for a note of 100 that was refused for a card is accepted in cash, because 50
    // can be handed back as change.
    expect(await paid(payments("DINHEIRO"))).toBe("done");
  });

  it("goes to where its recipient has moved, also as a copy; an address typed for it stays", async () => {
    const people = admin().records(PersonSchema);
    const home = { address: "Rua da Bahia", number: "10", neighborhood: "Centro", zipCode: "30160010" };
    const { id: personId = "" } = people.create({
      name: "Lívia Bastos",
      cpfCnpj: buyer.cpfCnpj,
      address: [{ ...home, city: "Belo Horizonte", cityCode: "3106200", state: "MG" }],
    });
    // The same street, number and postal code as in the register entry. A note with this address
    // counts as following the register; one with another address counts as typed by hand.
    const there = { endEndereco: "Rua da Bahia", endNumero: "10", endCep: "30160010" };
    const draft = async (place: object) => {
      const id = await typed();
      notes(admin()).update(id, { ...notes(admin()).get(id), pessoa: { ...buyer, ...place, id: personId } });
      return id;
    };
    // Two drafts follow the register, one to be issued before the move and one to wait through it.
    // The third keeps the buyer's default address, which differs from the person's entry, so the
    // move must not touch it.
    const [sold, waiting, elsewhere] = [await draft(there), await draft(there), await draft({})];
    await emit(sold);
    const address = { ...home, address: "Rua Augusta", number: "7", zipCode: "01305000", state: "SP" };
    people.update(personId, {
      ...people.get(personId),
      address: [{ ...address, city: "São Paulo", cityCode: "3550308" }],
    });
    // The note copied here went out before the move and keeps the old address. Its copy gets the
    // new one, and with the buyer now in another state the CFOP turns from 5102 into 6102.
    const copy = (await ask("POST", `/nfe/${sold}/duplicar`)).nfe;
    const inSaoPaulo = { pessoa: { endEndereco: "Rua Augusta", endUf: "SP" }, produtos: [{ cfop: "6102" }] };
    expect(copy).toMatchObject(inSaoPaulo);
    const seen = { totalVisto: 100, destinatarioVisto: "11444777000161" };
    const issue = () => ask("POST", `/nfe/${waiting}/emitir`, seen);
    // The person had the old address on the screen, so the first attempt stops and tells the new
    // one. The note has taken it over by then, which is why the identical request goes through the
    // second time.
    expect(await outcome(issue())).toContain("vai para o novo endereço: Rua Augusta, 7, São Paulo/SP");
    expect((await issue()).nfe).toMatchObject({ situacao: "AUTORIZADA", ...inSaoPaulo });
    expect((await emit(elsewhere)).nfe.pessoa).toMatchObject({ endEndereco: "Rua Pernambuco", endUf: "MG" });
  });

  it("leaves out the address of a consumer who has told only his street", async () => {
    const id = await typed("nfce");
    // Without the district the address is incomplete. The XML must then leave out the whole
    // address block and still name the consumer by CPF.
    const pessoa = { ...buyer, nome: "Tereza Alves", cpfCnpj: "52998224725", endBairro: "" };
    notes(admin()).update(id, {
      ...notes(admin()).get(id),
      pessoa,
      pagamentos: [{ tipoPagamento: "DINHEIRO", valor: 100 }],
    });
    const { xmlAutorizacao } = (await emit(id, "nfce")).nfe;
    expect(xmlAutorizacao).toContain("<CPF>52998224725</CPF>");
    expect(xmlAutorizacao).not.toContain("<enderDest>");
  });

  it("keeps what the customer said for his receipt, whatever his record lacks", async () => {
    const { id: personId } = admin().records(PersonSchema).create({ name: "Tereza Alves" });
    const id = await typed("nfce", { ncm: "" });
    // The register entry has just a name, while the note has a tax number and an e-mail address.
    // The empty NCM makes the attempt fail, so what is read afterwards shows whether the
    // register's blanks have overwritten the note.
    notes(admin()).update(id, {
      ...notes(admin()).get(id),
      pessoa: { id: personId, nome: "Tereza Alves", cpfCnpj: "52998224725", email: "tereza@x.example" },
    });
    expect(await outcome(emit(id, "nfce"))).toContain("INCONSISTENT");
    expect((await read(id, "nfce")).pessoa).toMatchObject({ cpfCnpj: "52998224725", email: "tereza@x.example" });
  });

  it("keeps its sale from being cancelled while the authority has not answered yet", async () => {
    const id = await typed();
    const sale = orders(admin()).create({ tipo: "ped", numero: 8, situacao: "PENDENTE", nfeId: id });
    // The sale points to the note by nfeId and the note to the sale by its origins. Cancelling the
    // sale starts from the first link, issuing the note from the second.
    notes(admin()).update(id, { ...notes(admin()).get(id), origens: [orderOrigin(sale.id!)] });
    // Not awaited, so the next line runs while the note is still on its way. It passes just
    // because issuing marks the note before it first waits for anything; a pause put before that
    // mark would let the sale be cancelled under it.
    const issuing = emit(id);
    expect(() => cancelOrder(admin(), sale.id!, "Desistiu")).toThrow("ainda espera a resposta da SEFAZ");
    expect((await issuing).nfe.situacao).toBe("AUTORIZADA");
  });

  it("neither keeps a sale from being cancelled before it was sent, nor is sent afterwards", async () => {
    const id = await typed("nfce");
    const sale = orders(admin()).create({
      tipo: "ped",
      numero: 7,
      situacao: "PENDENTE",
      nfceId: id,
      nfceSituacao: "INCONSISTENTE",
    });
    // The note has failed a check and was not sent, so the authority cannot know it. Such a note
    // is no obstacle to cancelling the sale.
    notes(admin()).update(id, {
      ...notes(admin()).get(id),
      situacao: "INCONSISTENTE",
      origens: [orderOrigin(sale.id!)],
    });
    expect(cancelOrder(admin(), sale.id!, "Desistiu").situacao).toBe("CANCELADO");
    // The reverse order of events: the sale is gone, so its note must not go out any more. The
    // note has no payment either, but the cancelled sale is what gets reported.
    expect(await outcome(emit(id, "nfce"))).toContain("Pedido Nº 7 foi cancelado.");
  });

  it("issues one note, however often it is asked for, and never sends an unanswered one anew", async () => {
    const id = await typed();
    be("silent");
    // Two requests at the same moment must end in one note, so both answers carry the same key.
    // The authority is silent, and neither of them may read that as a reason to build another
    // note.
    const [one, other] = await Promise.all([emit(id), emit(id)]);
    expect(one.nfe).toMatchObject({ situacao: "PENDENTE" });
    expect(other.nfe.chave).toBe(one.nfe.chave);
    expect((await emit(id)).nfe).toMatchObject({ situacao: "PENDENTE", chave: one.nfe.chave });
    expect(await outcome(ask("POST", "/nfe/produtos", { nfeId: id, produto: item }))).toContain(
      "não pode mais ser alterada",
    );
    // Following up asks about the note already sent, by its key. The key stays the same from the
    // first attempt to the authorisation.
    be("ok");
    expect(await followUp(admin(), id)).toMatchObject({ situacao: "AUTORIZADA", chave: one.nfe.chave });
  });

  it("goes to the contingency authority in an outage", async () => {
    be("down");
    expect((await emit(await typed())).nfe).toMatchObject({ situacao: "AUTORIZADA", formaEmissao: "6" });
  });

  it("is found by its number, the exact one first, and not by digits of its key", async () => {
    // The key of number 3 contains the digits 1031 as well. If keys were searched by these digits,
    // it would turn up beside the note that really has this number.
    const [first, second] = [3, 1031].map((numero) =>
      notes(admin()).create({ tipo: "nfe", numero, chave: `3126${numero}0310310000`, situacao: "AUTORIZADA" }),
    );
    const search = async (main: string) => {
      const filter = { main, orderBy: [{ fieldName: "createdAt", direction: "DESC" }] };
      const { nfeList } = await ask<{ nfeList: NfeJson[] }>("POST", "/nfe/list", { filter });
      return nfeList.map(({ numero }) => numero);
    };
    expect(await search("1031")).toEqual([1031]);
    // The digit 3 also occurs in 1031, which was created later and would lead by the requested
    // order. The exact match has to come before that order.
    expect((await search("3"))[0]).toBe(3);
    // The store is shared, and these two notes were put into it without being issued. Left there,
    // their numbers would count in later tests.
    for (const note of [first!, second!]) notes(admin()).remove(note.id!);
  });

  it("keeps typed taxes when the buyer moves from one other state to the next, and redoes them on the way out of this one", async () => {
    const id = await typed("nfe", { cfop: "5949" });
    // Moves the buyer to another state and returns the CFOP that this move has left on the line. A
    // CFOP passed along is typed afterwards, so it shows its effect at the next move.
    const moved = async (endUf: string, cfop = "") => {
      const { nfe } = await ask("PUT", "/nfe/update", { id, nfe: { pessoa: { ...buyer, endUf } } });
      const [line] = nfe.produtos!;
      if (cfop) await ask("PUT", `/nfe/produtos/${line!.id}`, { nfeId: id, id: line!.id, produto: { ...line, cfop } });
      return line!.cfop;
    };
    // Leaving the home state redoes the CFOP, so 5949 is gone, and 6949 is then typed in. From RJ
    // to SP both ends are outside the state and it stays; back in MG a code for other states no
    // longer fits.
    expect(await moved("RJ", "6949")).not.toBe("5949");
    expect(await moved("SP")).toBe("6949");
    expect(await moved("MG")).not.toBe("6949");
  });

  it("gives back the credit of lost goods by what their purchase brought, until somebody types another one", async () => {
    const key = "3126121144477700016155001000000077112345678";
    // An access key has 44 digits. The 43 written here need the check digit computed, or the
    // reference to the purchase could be taken for a mistyped one.
    const chave = key + accessKeyDigit(key);
    const { id: produtoId } = admin().records(ProdutoSchema).create({ nome: "Balança", un: "UN", ncm: "84238110" });
    // These taxes belong to the whole purchase line of 2 x 5 = 10 scales. Each scale therefore
    // carries a credit of 1 for IBS and 9 for CBS, from which all the figures below follow.
    const ibsCbs = { valorIbs: 10, cbs: { valor: 90 } };
    // Two boxes with five scales each.
    admin()
      .records(NfeSchema)
      .create({
        tipo: "nfeentrada",
        chave,
        produtos: [{ produtoId, quantidade: 2, conversaoFator: 5, impostos: { ibsCbs } }],
      });
    const { nfe } = await ask("POST", "/nfe", {
      nfe: { pessoa: buyer, finalidadeEmissao: "deb", tipoNotaDebito: "07", naturezaOperacao: "PERDA" },
    });
    await ask("POST", "/nfe/produtos", { nfeId: nfe.id, produto: { ...item, produtoId, quantidade: 2 } });
    await ask("POST", "/nfe/referencias", { nfeId: nfe.id, referencia: { chave } });
    const given = async () => (await read(nfe.id!)).totais?.ibsCbsTotal?.estornoCredito;
    const change = async (next: (line: NfeProdutoJson) => NfeProdutoJson) => {
      const [line] = (await read(nfe.id!)).produtos!;
      await ask("PUT", `/nfe/produtos/${line.id}`, { nfeId: nfe.id, id: line.id, produto: next(line) });
      return given();
    };
    // Two scales lost give back 2 and 18, and three give 3 and 27. The credit follows the quantity
    // as long as nobody has typed it.
    expect(await given()).toEqual({ valorIbs: 2, valorCbs: 18 });
    expect(await change((line) => ({ ...line, quantidade: 3 }))).toEqual({ valorIbs: 3, valorCbs: 27 });
    const typed = { valorIbs: 3, valorCbs: 25.5 };
    const withCredit = (line: NfeProdutoJson) => ({
      ...line,
      impostos: { ...line.impostos, ibsCbs: { ...line.impostos?.ibsCbs, estornoCredito: typed } },
    });
    expect(await change(withCredit)).toEqual(typed);
    // The typed credit stays at 3 and 25.5 although the line now stands for four scales. Those
    // four still count as used when the rest is shared out.
    expect(await change((line) => ({ ...line, quantidade: 4 }))).toEqual(typed);
    // Another line of the same scales gets what is left of their credit: that of six.
    await ask("POST", "/nfe/produtos", { nfeId: nfe.id, produto: { ...item, produtoId, quantidade: 9 } });
    // Of ten scales the first line has four, so the second gets the credit of six although it
    // names nine: 6 and 54. Added to the typed 3 and 25.5 this makes 9 and 79.5.
    expect(await given()).toEqual({ valorIbs: 9, valorCbs: 79.5 });
    // A second note gets what a first one has left: the credit of seven.
    const { nfe: first } = await ask("POST", "/nfe", {
      nfe: { pessoa: buyer, finalidadeEmissao: "deb", tipoNotaDebito: "07", naturezaOperacao: "PERDA" },
    });
    await ask("POST", "/nfe/produtos", { nfeId: first.id, produto: { ...item, produtoId, quantidade: 3 } });
    await ask("POST", "/nfe/referencias", { nfeId: first.id, referencia: { chave } });
    // The new note is issued first and takes three scales, 3 and 27. The older one is still a
    // draft with nine-plus-four scales on it and must not hold back any credit from a note that
    // goes out.
    expect((await emit(first.id!)).nfe.totais?.ibsCbsTotal?.estornoCredito).toEqual({ valorIbs: 3, valorCbs: 27 });
    // The change to the remark has nothing to do with taxes, but saving the draft works out its
    // credit again. Seven scales are left, four belong to the typed line, so the other gets three:
    // 3 + 3 = 6 and 25.5 + 27 = 52.5.
    await ask("PUT", "/nfe/update", { id: nfe.id, nfe: { obs: "Inundação" }, updateMask: { paths: ["obs"] } });
    expect(await given()).toEqual({ valorIbs: 6, valorCbs: 52.5 });
  });

  it("refuses the header's totals, number and state, and changes to an issued note", async () => {
    const id = await typed();
    // The request claims a total, a number, a state and an empty list of products. Of these fields
    // nothing is taken over: the line survives, and the discount of 10 is spread over it and
    // leaves 90.
    const { nfe } = await ask("PUT", "/nfe/update", {
      id,
      nfe: { pessoa: buyer, total: 1, numero: 900, situacao: "AUTORIZADA", produtos: [], descontoValor: 10 },
    });
    expect(nfe).toMatchObject({ situacao: "DIGITADA", total: 90, produtos: [{ descontoRateado: 10 }] });
    // Who names one field changes that one alone.
    const named = await ask("PUT", "/nfe/update", { id, nfe: { obs: "Frágil" }, updateMask: { paths: ["obs"] } });
    // The buyer and the total were not sent and are unchanged, because the update mask names obs
    // alone.
    expect(named.nfe).toMatchObject({ obs: "Frágil", total: 90, pessoa: buyer });
    await emit(id);
    expect(await outcome(ask("PUT", "/nfe/update", { id, nfe: { pessoa: buyer } }))).toContain("AUTORIZADA");
    expect(await outcome(ask("DELETE", `/nfe/${id}`))).toContain("já tem número");
  });
});

describe("consumer notes", () => {
  // Freight and discount of 12 cancel each other out, so the total stays at 100 while both fields
  // are filled. The 120 in cash covers it and leaves 20 as change, on which the contingency test
  // relies.
  const sale = async () => {
    const id = await typed("nfce");
    await ask("PUT", "/nfce/update", { id, nfe: { valorFrete: 12, descontoValor: 12 } });
    await ask("POST", "/nfce/pagamentos", { nfeId: id, pagamentos: [{ valor: 120, tipoPagamento: "DINHEIRO" }] });
    return id;
  };

  it("have one full note in their place, and are not cancelled under it", async () => {
    const {
      nfe: { id },
    } = await emit(await sale(), "nfce");
    // He lives elsewhere, but has bought at the counter.
    const address = [{ id: "1", address: "Rua A", city: "São Paulo", cityCode: "3550308", state: "SP" }];
    companies.as("shop.admin").records(PersonSchema).create({ name: buyer.nome, cpfCnpj: "11444777000161", address });
    const replace = () => ask("POST", "/nfce/reimpressao", { ids: [id], pessoaCpfCnpj: "11444777000161" });
    const { nfe: full } = await replace();
    // The full note repeats the total and freight of the receipt, and its CFOP says that it stands
    // for a sale already recorded. It begins with 5 although the buyer's address is in another
    // state.
    expect(full).toMatchObject({ total: 100, totalFrete: 12, produtos: [{ cfop: "5929" }] });
    expect(await outcome(replace())).toContain("já tem uma NF-e de reimpressão");
    const cancel = () => ask("POST", `/nfce/${id}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" });
    // The receipt cannot be cancelled as long as the full note refers to it. Deleting that draft
    // sets it free, both for the cancellation and for another full note.
    expect(await outcome(cancel())).toContain("Exclua-a antes");
    await ask("DELETE", `/nfe/${full.id}`);
    // The company has left the Simples Nacional since: it still has charged no ICMS for these goods.
    const configs = admin().records(ConfigSchema);
    const config = configs.get("shop");
    configs.update("shop", { ...config, dfe: { ...config.dfe, regimeTributario: "NORMAL" } });
    const { nfe: later } = await replace();
    // Put back before anything is checked, so that a failed expectation does not leave the wrong
    // regime to the tests that follow.
    configs.update("shop", config);
    expect([later.produtos![0]!.impostos!.icms!.cst, later.valorIcms ?? 0, later.valorCbs ?? 0]).toEqual(["90", 0, 0]);
    await ask("DELETE", `/nfe/${later.id}`);
    expect((await cancel()).nfe.situacao).toBe("CANCELADA");
  });

  it("are printed offline under a new number when no answer comes, and the old one is voided or cancelled", async () => {
    be("silent");
    const { nfe } = await emit(await sale(), "nfce");
    // The first number went unanswered, so the authority may have it. The printed note therefore
    // takes the following number in offline form and remembers the earlier one, which has to be
    // dealt with later.
    expect(nfe).toMatchObject({
      situacao: "PENDENTE",
      formaEmissao: "9",
      troco: 20,
      contingenciaNfeNumeroVinculada: nfe.numero! - 1,
    });
    be("ok");
    expect(await followUp(admin(), nfe.id!)).toMatchObject({ situacao: "AUTORIZADA", numero: nfe.numero });
    // The second run has to find nothing left to do. A single event in the note's history shows
    // that the old number was not cancelled twice.
    for (let i = 0; i < 2; i++) await clearNumbers(companies.store);
    const { eventos } = await read(nfe.id!, "nfce");
    expect(eventos?.map(({ descricao }) => descricao)).toEqual([
      `A NFC-e ${nfe.numero! - 1}, que tinha ficado sem resposta, foi cancelada na SEFAZ.`,
    ]);
  });

  it("are one note again after a long silence, and both are among the accountant's files", async () => {
    be("silent");
    const { nfe } = await emit(await sale(), "nfce");
    be("ok");
    // Just Date is faked. Timers and promises keep running normally, so the awaited calls below do
    // not hang while 45 minutes seem to have passed.
    vi.useFakeTimers({ now: Date.now() + 45 * 60_000, toFake: ["Date"] });
    // As long as the authority does not have the second one, nothing can take the place of the first.
    await clearNumbers(companies.store);
    // A function, because the record changes between the checks and has to be read again each
    // time. It finds the unanswered note by the number before that of the printed one.
    const first = () =>
      admin()
        .records(NfeSchema)
        .first({ match: { tipo: "nfce", numero: nfe.numero! - 1 } })!;
    // The first note turns out to be authorised. It stays so, because the second one has not
    // reached the authority and cancelling the first would leave the sale without a note.
    expect(first().situacao).toBe("AUTORIZADA");
    await followUp(admin(), nfe.id!);
    await clearNumbers(companies.store);
    expect(first()).toMatchObject({ situacao: "CANCELADA", total: nfe.total });
    expect(xmlOf(admin(), first())).toContain(first().chave);
    // The stored cancellation names the key of the note that takes its place. The second note has
    // to be authorised before this can be sent, hence the follow-up before clearing.
    expect(readXmlFile(companies.store, "shop", "cancelled", first().chave!)).toContain(`<chNFeRef>${nfe.chave}<`);
    expect((await read(nfe.id!, "nfce")).situacao).toBe("AUTORIZADA");
    vi.useRealTimers();
  });

  it("that stay doubled at the authority are told to who looks after notes, once", async () => {
    be("silent");
    const { nfe } = await emit(await sale(), "nfce");
    be("ok");
    await followUp(admin(), nfe.id!);
    // Eight days later the first note is no longer cancelled in favour of the second, as it was
    // after 45 minutes. What remains is to tell somebody, and two runs must produce a single
    // message.
    vi.useFakeTimers({ now: Date.now() + 8 * 86_400_000, toFake: ["Date"] });
    for (let i = 0; i < 2; i++) await clearNumbers(companies.store);
    const told = inboxOf(admin(), "shop.admin").filter(({ title = "" }) => title.includes(`NFC-e ${nfe.numero}`));
    expect(told).toMatchObject([
      { body: expect.stringContaining("A mesma venda tem duas notas: fale com o contador.") },
    ]);
    vi.useRealTimers();
  });

  it("keep their number when the authority cannot have seen them", async () => {
    be("down");
    const { nfe } = await emit(await sale(), "nfce");
    expect(nfe).toMatchObject({ situacao: "PENDENTE", formaEmissao: "9" });
    expect(nfe.contingenciaNfeNumeroVinculada).toBeFalsy();
    // When the line is down nothing can have arrived, so the offline note keeps the number it had
    // and is linked to no other. The check takes in the whole shared store, so earlier tests must
    // not leave open numbers either.
    expect(unusedNumbers(admin())).toEqual([]);
  });

  it("that are refused after the customer has left are told to who issued them", async () => {
    be("down");
    const { nfe } = await emit(await sale(), "nfce");
    switchCounterpart(companies.store, "sefaz", { mode: "refusing", code: "778" });
    // The note is sent by the regular work of the minute and not by somebody at the screen. Nobody
    // sees the refusal then, which is why it has to arrive in the inbox with a way to the note.
    await workOfMinute(companies.store);
    const about = (title = "") => title.startsWith(`NFC-e ${nfe.numero} recusada`);
    expect(inboxOf(admin(), "shop.admin").filter(({ title }) => about(title))).toMatchObject([
      { body: expect.stringContaining("778"), actionUrl: `/nfce?id=${nfe.id}` },
    ]);
  });

  it("keep the key that the customer has on paper, when they are mended after a rejection", async () => {
    be("down");
    const { nfe } = await emit(await sale(), "nfce");
    switchCounterpart(companies.store, "sefaz", { mode: "refusing", code: "778" });
    expect(await followUp(admin(), nfe.id!)).toMatchObject({ situacao: "REJEITADA" });
    // For a fresh sale, silence leads to a new number. This one was already printed, so number,
    // key and time of issue are bound to the customer's paper, and it has to wait under the same
    // key.
    be("silent");
    expect((await emit(nfe.id!, "nfce")).nfe).toMatchObject({ situacao: "PENDENTE", chave: nfe.chave });
    be("ok");
    expect(await followUp(admin(), nfe.id!)).toMatchObject({
      situacao: "AUTORIZADA",
      chave: nfe.chave,
      dataHoraEmissao: nfe.dataHoraEmissao,
    });
  });

  it("are refused while they are not paid", async () => {
    expect(await outcome(emit(await typed("nfce"), "nfce"))).toContain("não cobrem o total");
  });
});

it("a refused note goes out as the register was put right; what was typed into the note stays", async () => {
  const context = admin();
  // The CST is stored per tax regime, and the profile fills in SIMPLES because the company is set
  // to it. Under another regime these profiles would give the lines no CST.
  const profile = (cfopSaida: string, cst: string) =>
    context.records(TributacaoSchema).create({ nome: cfopSaida, cfopSaida, icmsPorRegime: { SIMPLES: { cst } } }).id!;
  const [taxed, withheld] = [profile("5102", "102"), profile("5405", "500")];
  const product = context
    .records(ProdutoSchema)
    .create({ nome: "Cerveja", un: "UN", ncm: "99999999", tributacaoId: taxed });
  const id = (await ask("POST", "/nfe", { nfe: { pessoa: buyer, naturezaOperacao: "VENDA" } })).nfe.id!;
  for (const line of ["follows", "typed"])
    await ask("POST", "/nfe/produtos", {
      nfeId: id,
      produto: { id: line, produtoId: product.id, quantidade: 1, valorUnitario: 10 },
    });
  // The second line as stored, with what product and profile have filled in. Just its NCM and CFOP
  // are changed below, so these two are what counts as typed; its CST still comes from the
  // profile.
  const own = (await read(id)).produtos![1]!;
  await ask("PUT", "/nfe/produtos/typed", {
    nfeId: id,
    id: "typed",
    produto: { ...own, ncm: "22030000", cfop: "5949" },
  });
  // The refusal is caused by the line that follows the register. The other one already has an NCM
  // of its own.
  expect(await outcome(emit(id))).toContain("Rejeicao 778");
  context.records(ProdutoSchema).update(product.id!, { ...product, ncm: "22021000", tributacaoId: withheld });
  const { nfe } = await emit(id);
  // The first line takes over everything from the corrected product and its new profile. The
  // second keeps its typed NCM and CFOP but gets the new profile and CST 500, which shows that the
  // choice is made field by field and not for the line as a whole.
  expect(
    nfe.produtos!.map(({ ncm, cfop, tributacaoId, impostos }) => [ncm, cfop, tributacaoId, impostos?.icms?.cst]),
  ).toEqual([
    ["22021000", "5405", withheld, "500"],
    ["22030000", "5949", withheld, "500"],
  ]);
});

describe("cancelling", () => {
  it("asks for a reason, and happens once", async () => {
    const { nfe } = await emit(await typed());
    // The reason has four characters and at least 15 are wanted. It is refused before the
    // authority is asked, so the note can still be cancelled normally below.
    expect(await outcome(ask("POST", `/nfe/${nfe.id}/cancelar`, { motivoCancelamento: "erro" }))).toContain("15 a 255");
    const cancel = () => ask("POST", `/nfe/${nfe.id}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" });
    be("silent");
    expect(await outcome(cancel())).toContain("não respondeu");
    be("ok");
    expect((await cancel()).nfe).toMatchObject({
      situacao: "CANCELADA",
      motivoCancelamento: "Cliente desistiu da compra",
    });
    // Asking again for a note already cancelled is no error and returns its state. After a lost
    // answer the person can thus simply repeat the request.
    expect((await cancel()).nfe.situacao).toBe("CANCELADA");
  });

  it("tells both who cancel at once that the note is cancelled", async () => {
    const { nfe } = await emit(await typed());
    // The two routes read the reason from differently named fields. Both are sent, so that the
    // same helper serves either path.
    const cancel = (path = "cancelar") =>
      ask("POST", `/nfe/${nfe.id}/${path}`, {
        motivoCancelamento: "Cliente desistiu da compra",
        motivo: "Cliente desistiu da compra",
      });
    const both = await Promise.all([cancel(), cancel()]);
    expect([...both, await cancel("cancelar-ou-devolver")].map(({ nfe: { situacao } }) => situacao)).toEqual(
      Array(3).fill("CANCELADA"),
    );
    // Three requests have succeeded, two of them at the same time, yet the history holds one
    // cancellation event.
    expect((await read(nfe.id!)).eventos?.filter(({ codigo }) => codigo === "110111")).toHaveLength(1);
  });

  it("counts though its answer was lost and nobody asks again", async () => {
    const [lost, unseen] = [(await emit(await typed())).nfe, (await emit(await typed())).nfe];
    // The line breaks between the question how it stands and the cancellation itself.
    beforeCancellingNote((_, { id }) => void (id === lost.id ? be("silent") : id === unseen.id && be("down")));
    // The hook stays in place and compares ids, so it breaks the line for these two notes alone:
    // silence for the first, whose cancellation arrives, and an outage for the second, whose
    // cancellation does not. It leaves the authority switched, so each round begins by setting it
    // right.
    for (const { id } of [lost, unseen]) {
      be("ok");
      expect(
        await outcome(ask("POST", `/nfe/${id}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" })),
      ).toContain("não respondeu");
    }
    // The line is still down from the second note, so nothing can be learnt. An open question must
    // not be settled by guessing, and both notes stay as they are.
    await settleCancellations(companies.store);
    expect((await read(lost.id!)).situacao).toBe("AUTORIZADA");
    be("ok");
    const back = { ids: [lost.id], itensADevolver: [{ id: lost.produtos![0]!.id, un: "UN", quantidadeDevolver: 2 }] };
    // The goods cannot be given back while the cancellation is undecided. Otherwise the same sale
    // could be undone twice, by cancellation and by return.
    expect(await outcome(ask("POST", "/nfe/gerar-devolucao", back))).toContain("ainda espera a resposta da SEFAZ");
    for (let i = 0; i < 2; i++) await settleCancellations(companies.store);
    expect(await read(lost.id!)).toMatchObject({
      situacao: "CANCELADA",
      motivoCancelamento: "Cliente desistiu da compra",
    });
    // The authority has not received this cancellation, so following up finds the note still
    // valid. It is not sent again on its own: cancelling needs a new request.
    expect((await read(unseen.id!)).situacao).toBe("AUTORIZADA");
  });

  it("is kept though the certificate expires before the answer comes, and begins with no expired one", async () => {
    const [asked, open] = [(await emit(await typed())).nfe, (await emit(await typed())).nfe];
    beforeCancellingNote((_, { id }) => void (id === asked.id && be("silent")));
    const cancel = (id = "") =>
      outcome(ask("POST", `/nfe/${id}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" }));
    expect(await cancel(asked.id)).toContain("não respondeu");
    be("ok");
    // The clock goes 366 days ahead, past the end of the certificate installed at the start. An
    // answer to what was asked before is still fetched, but a new cancellation has to be refused.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 366 * 24 * 3_600_000 });
    // The finally block gives back the real clock even when an expectation fails, so the tests
    // after this one do not run with an expired certificate.
    try {
      await settleCancellations(companies.store);
      expect([(await read(asked.id!)).situacao, await cancel(open.id)]).toEqual([
        "CANCELADA",
        expect.stringContaining("O certificado venceu"),
      ]);
    } finally {
      vi.useRealTimers();
    }
  });
});

describe("numbers that no note has", () => {
  it("are found, and voided once", async () => {
    // Series 7 is used by this test alone. The gaps and numbers left in series 1 by the other
    // tests cannot disturb the exact figures here.
    const missing = async () =>
      (await ask<ListNumerosFaltantesResponseJson>("POST", "/inutilizacoes/faltantes")).faltantes!.filter(
        ({ serie }) => serie === 7,
      );
    // The argument does not set the number, which comes from the series itself. Passing 2 merely
    // gives the note an NCM that the authority rejects. The outcome is ignored and the note is
    // read afterwards, so the same helper serves issued and rejected notes.
    const issueIn = async (numero?: number) => {
      const id = await typed("nfe", numero === 2 ? { ncm: "99999999" } : {});
      notes(admin()).update(id, { ...notes(admin()).get(id), serie: 7 });
      return outcome(emit(id)).then(() => read(id));
    };
    const [, rejected, last] = [await issueIn(), await issueIn(2), await issueIn()];
    expect([rejected.situacao, last.numero, await missing()]).toEqual([
      "REJEITADA",
      3,
      [{ modelo: "nfe", serie: 7, numeroInicial: 2, numeroFinal: 2 }],
    ]);
    // Without an id this opens a new voiding; with one it repeats the voiding stored under it.
    // That difference decides below between a refusal and a successful retry.
    const send = (from: number, to: number, id?: string) =>
      ask<{ inutilizacao: InutilizacaoJson }>("POST", "/inutilizacoes/envia", {
        inutilizacao: {
          id,
          modelo: "nfe",
          serie: 7,
          numeroInicial: from,
          numeroFinal: to,
          justificativa: "Nota rejeitada e abandonada",
        },
      });
    // A range is refused as a whole if any number in it is taken: 3 belongs to an authorised note.
    // The range 4 to 5 lies beyond the last number used, and voiding it would block notes still to
    // come.
    expect(await outcome(send(2, 3))).toContain("o número dela foi usado");
    expect(await outcome(send(4, 5))).toContain("ainda vai ser usado");
    be("silent");
    // The answer is lost, so 2 may or may not be voided by now. The request stays on record and
    // locks the number until that is known.
    expect(await outcome(send(2, 2))).toContain("nada é inutilizado duas vezes");
    be("ok");
    const open = admin()
      .records(InutilizacaoSchema)
      .list({ match: { numeroInicial: 2, numeroFinal: 2 } });
    // They may be voided already: others must not pass for them.
    const { id } = open[0]!;
    expect(
      await outcome(ask("PUT", `/inutilizacoes/${id}`, { id, inutilizacao: { ...open[0], numeroFinal: 3 } })),
    ).toContain("ainda não respondeu");
    expect(await outcome(ask("DELETE", `/inutilizacoes/${id}`))).toContain("ainda não respondeu");
    // The rejected note still holds number 2. Sending it now could use a number that is already
    // voided, so it has to wait as well.
    expect(await outcome(emit(rejected.id!))).toContain("está sendo inutilizado");
    // While the answer is open the number is no longer offered as a gap, and a second voiding for
    // it is turned away. The way on is to repeat the stored one by its id.
    expect([await missing(), await outcome(send(2, 2))]).toEqual([
      [],
      expect.stringContaining("Outra inutilização destes números"),
    ]);
    // Two repeats at once and one afterwards must all report the same success with a protocol.
    // None of them may come back with the authority's complaint that the number is already voided.
    const again = () => send(2, 2, open[0]!.id);
    for (const { inutilizacao } of [...(await Promise.all([again(), again()])), await again()])
      expect(inutilizacao).toMatchObject({ situacao: "AUTORIZADA", protocolo: expect.stringMatching(/^\d+$/) });
    // With the number voided, the rejected note that held it is closed too. Otherwise it could be
    // corrected and sent under a number that no longer exists.
    expect([open.length, await missing(), (await read(rejected.id!)).situacao]).toEqual([1, [], "INUTILIZADA"]);
    expect((await send(2, 2)).inutilizacao).toMatchObject({ situacao: "REJEITADA", rejeicoes: [{ cstat: "256" }] });

    // One that another system has voided is missing until the authority says so.
    await issueIn(2);
    // The rejected note before this one has taken 4, and this one takes 5. That makes 4 a gap
    // inside the series, which can be voided, and not the next number.
    await issueIn();
    await sefaz.ask(admin(), "outro sistema", {
      kind: "void",
      issuer: "12345678000195",
      state: "31",
      model: "55",
      series: 7,
      from: 4,
      to: 4,
      reason: "Número pulado",
    });
    expect(await missing()).toMatchObject([{ numeroInicial: 4, numeroFinal: 4 }]);
    // The authority refuses, because the number is already voided there. That refusal is still an
    // answer about the number, so it disappears from the gaps although our own request has failed.
    expect([(await send(4, 4)).inutilizacao.situacao, await missing()]).toEqual(["REJEITADA", []]);
  });
});

describe("returns", () => {
  it("give back no more than is left", async () => {
    const { nfe } = await emit(await typed("nfe", { quantidade: 10, valorUnitario: 100 }));
    // Returns part of the ten pieces sold. With force the caller accepts that a return exists
    // already; it does not lift the limit on what is left.
    const back = (quantidadeDevolver: number, force = false) =>
      ask("POST", "/nfe/gerar-devolucao", {
        ids: [nfe.id],
        force,
        itensADevolver: [{ id: nfe.produtos![0].id, un: "UN", quantidadeDevolver }],
      });
    const made = (await back(3)).nfe;
    expect(made).toMatchObject({
      finalidadeEmissao: "dev",
      tipoOperacao: "e",
      total: 300,
      produtos: [{ cfop: "1202" }],
      referencias: [{ chave: nfe.chave }],
    });
    const { nfeList: linked } = await ask<{ nfeList: NfeJson[] }>("POST", "/nfe/list", {
      inNfeOrigens: [`nfe:${nfe.id}`],
    });
    expect(linked.map(({ id }) => id)).toEqual([made.id]);
    expect(await outcome(back(1))).toContain("já tem uma devolução");
    // Ten were sold and three are in the first return, so seven are left. Eight are too many even
    // with force, and the draft counts although it has not been issued yet.
    expect(await outcome(back(8, true))).toContain("restam 7 UN");
    expect(await ask("POST", "/nfe/itens-para-devolver", { ids: [nfe.id] })).toMatchObject({
      itens: [{ quantidade: 10, quantidadeDevolver: 7 }],
    });
    expect((await emit(made.id!)).nfe.situacao).toBe("AUTORIZADA");
    const {
      nfe: { id: copy, produtos: [line] = [] },
    } = await ask("POST", `/nfe/${made.id}/duplicar`);
    await ask("PUT", `/nfe/produtos/${line!.id}`, { nfeId: copy, id: line!.id, produto: { ...line, quantidade: 8 } });
    // The copy of a return can be edited freely, so the limit is checked again when it is issued.
    // The copy does not count against itself: it is the authorised return of three that leaves
    // seven.
    expect(await outcome(emit(copy!))).toContain("restam 7 UN");
    await ask("DELETE", `/nfe/${copy}`);
    // The copy had to be deleted first, so that the one obstacle left is the authorised return.
    // The sale cannot be cancelled under it.
    expect(
      await outcome(ask("POST", `/nfe/${nfe.id}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" })),
    ).toContain("Cancele-a antes");
  });

  it("don't bring what the company has bought and entered before a second time", async () => {
    const products = admin().records(ProdutoSchema);
    const [coat, dress] = ["Casaco", "Vestido"].map(
      (nome) => products.create({ nome, un: "UN", situacao: "ATIVO" }).id!,
    );
    const stock = () => [coat, dress].map((id) => products.get(id!).quantidadeEstoqueTotal ?? 0);
    const { stockMovement: entry } = await ask<{ stockMovement: { id: string } }>("POST", "/stock-movement", {
      stockMovement: { type: "INPUT", pessoa: { cpfCnpj: buyer.cpfCnpj } },
    });
    const bought = { produtoId: coat, quantidade: 1, valorUnitario: 20 };
    await ask("POST", "/stock-movement/add-produto", { movementId: entry.id, item: bought });
    await ask("POST", "/stock-movement/finaliza", { movementId: entry.id });
    // An incoming note from the same party that the manual entry names. The type is set in the
    // store after typing, since typed makes an outgoing note.
    const buy = async (produtoId?: string) => {
      const id = await typed("nfe", { ...bought, produtoId, cfop: "1102" });
      notes(admin()).update(id, { ...notes(admin()).get(id), tipoOperacao: "e" });
      return (await emit(id)).nfe;
    };
    const note = await buy(coat);
    // The entry has already brought one coat, so the note for it changes nothing in the stock. The
    // dress is in no entry, so its note below brings it in.
    expect([note.situacao, stock()]).toEqual(["AUTORIZADA", [1, 0]]);
    const cancel = () => ask("POST", "/stock-movement/cancela", { movementId: entry.id, motivo: "Engano" });
    expect(await outcome(cancel())).toContain("Cancele-a antes");
    await buy(dress);
    await ask("POST", `/nfe/${note.id}/cancelar`, { motivoCancelamento: "Valor errado na nota" });
    // Cancelling the coat's note takes nothing out, since that note had brought nothing in. The
    // coat leaves when the entry itself is cancelled, which is possible once no note stands on it.
    expect(stock()).toEqual([1, 1]);
    await cancel();
    expect(stock()).toEqual([0, 1]);
  });

  it("go the way back of their goods, for no more than these, and as what had moved", async () => {
    const products = admin().records(ProdutoSchema);
    const [milk, oil] = ["Leite", "Óleo"].map((nome) => products.create({ nome, un: "UN", situacao: "ATIVO" }).id!);
    const stock = () => [milk, oil].map((id) => products.get(id!).quantidadeEstoqueTotal ?? 0);
    // Gives back the whole first line of a note. No force is sent, so the last call of this test
    // is refused because a return exists already.
    const giveBack = async ({ id, produtos: [line] = [] }: NfeJson) => {
      const itensADevolver = [{ id: line!.id, un: "UN", quantidadeDevolver: line!.quantidade }];
      return (await ask("POST", "/nfe/gerar-devolucao", { ids: [id], itensADevolver })).nfe;
    };
    const purchase = await typed("nfe", { produtoId: milk, quantidade: 7, cfop: "1102" });
    notes(admin()).update(purchase, { ...notes(admin()).get(purchase), tipoOperacao: "e" });
    const { nfe: bought } = await emit(purchase);
    expect([stock(), products.get(milk!).custoMedio]).toEqual([[7, 0], item.valorUnitario]);
    // The correction books the seven pieces over from one product to the other. The note itself
    // still says milk while the stock now holds oil, and the return has to cope with both.
    await ask("POST", "/nfe/correcao-movimentacao", {
      ids: [bought.id],
      produtoOrigemId: milk,
      produtoDestinoId: oil,
    });
    expect(stock()).toEqual([0, 7]);
    const back = await giveBack(bought);
    expect([back.tipoOperacao, back.produtos![0]!.cfop]).toEqual(["s", "5202"]);
    const add = (produtoId: string, quantidade: number) =>
      ask("POST", "/nfe/produtos", { nfeId: back.id, produto: { ...item, cfop: "5202", produtoId, quantidade } });
    const { nfe: more } = await add(milk!, 20);
    // The return already had seven and twenty more were added, but the purchase brought just
    // seven. Lines typed into a return count towards the same limit as those it was made with.
    expect(await outcome(emit(back.id!))).toContain("restam 7 UN");
    await ask("DELETE", `/nfe/${back.id}/produtos/${more.produtos![0]!.id}`);
    await ask("DELETE", `/nfe/${back.id}/produtos/${more.produtos![1]!.id}`);
    const { nfe: other } = await add(oil!, 1);
    // Oil is what the stock holds, but the purchase note names milk. A return has to name what the
    // cited note names.
    expect(await outcome(emit(back.id!))).toContain("não está nas notas que esta devolução cita");
    await ask("DELETE", `/nfe/${back.id}/produtos/${other.produtos![0]!.id}`);
    // Typed anew, it still stands for the item that came.
    await add(milk!, 7);
    // The line says milk, yet it is the seven pieces of oil that leave, because the purchase was
    // booked over to oil. Taking out milk would have left -7 and 7 instead of two zeros.
    expect([(await emit(back.id!)).nfe.situacao, stock()]).toEqual(["AUTORIZADA", [0, 0]]);
    expect(await ask("POST", "/nfe/itens-para-devolver", { ids: [bought.id] })).toMatchObject({
      itens: [{ quantidade: 7 }],
    });
    expect(await outcome(giveBack(bought))).toContain("já tem uma devolução");
  });

  it("piece by piece amount to what the sale did", async () => {
    const { nfe: sold } = await emit(await typed("nfe", { quantidade: 3, valorUnitario: 10, descontoValor: 10 }));
    const back: (number | undefined)[] = [];
    // The same sale three times over, one piece at each turn. From the second turn on a return
    // exists already, which force has to allow.
    for (const { id } of [sold, sold, sold]) {
      const itensADevolver = [{ id: sold.produtos![0]!.id, un: "UN", quantidadeDevolver: 1 }];
      back.push(
        (await ask("POST", "/nfe/gerar-devolucao", { ids: [id], force: true, itensADevolver })).nfe.total as number,
      );
    }
    // Three pieces at 10 less a discount of 10 make 20. A third of that is 6.67 when rounded, and
    // three times 6.67 would be 20.01; the last return therefore takes what is left, 20 - 13.34 =
    // 6.66.
    expect([sold.total, ...back]).toEqual([20, 6.67, 6.67, 6.66]);
  });

  it("bear no IBS and CBS that the sale did not have, and bring nothing into stock that never left it", async () => {
    const configs = admin().records(ConfigSchema);
    const config = configs.get("shop");
    const cloth = admin().records(ProdutoSchema).create({ nome: "Tecido", situacao: "ATIVO" });
    const stock = () => admin().records(ProdutoSchema).get(cloth.id!).quantidadeEstoqueTotal ?? 0;
    // This sale differs in two ways: it is made under SIMPLES, and its line tells the stock not to
    // move. The return has to follow both, though by then the company's regime has changed.
    const { nfe } = await emit(await typed("nfe", { produtoId: cloth.id, quantidade: 2, skipStockDecrease: true }));
    configs.update("shop", { ...config, dfe: { ...config.dfe, regimeTributario: "NORMAL" } });
    const { nfe: back } = await ask("POST", "/nfe/gerar-devolucao", {
      ids: [nfe.id],
      itensADevolver: [{ id: nfe.produtos![0].id, un: "UN", quantidadeDevolver: 2 }],
    });
    const { nfe: sent } = await emit(back.id!);
    configs.update("shop", config);
    // The return has no CBS although the regime now would ask for it, since there is none to give
    // back. The stock stays at 0 and not 2, because the sale had taken nothing out.
    expect([sent.situacao, sent.produtos![0].impostos!.ibsCbs?.cbs, sent.valorCbs ?? 0, stock()]).toEqual([
      "AUTORIZADA",
      undefined,
      0,
      0,
    ]);
  });

  it("take the place of a cancellation that comes too late, once", async () => {
    const {
      nfe: { id = "" },
    } = await emit(await typed());
    // Sets the authorisation 300 days back in the stored note, without touching the clock. The
    // certificate thus stays valid, and the age of the note is what rules out a cancellation.
    notes(admin()).update(id, {
      ...notes(admin()).get(id),
      dataHoraAutorizacao: new Date(Date.now() - 300 * 86_400_000).toISOString(),
    });
    const giveBack = async () =>
      (await ask("POST", `/nfe/${id}/cancelar-ou-devolver`, { motivo: "Cliente desistiu da compra" })).nfe;
    const first = await giveBack();
    // The second request finds the return made by the first and hands back the same note. Asking
    // twice must not return the goods twice.
    expect([first.finalidadeEmissao, (await giveBack()).id]).toEqual(["dev", first.id]);
  });
});
