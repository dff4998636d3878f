import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { CceJson } from "#schema/cce/cce_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { today } from "../../../src/core/money/days.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { deliverXmls, xmlDeliveredAt } from "../partner/shared/deliveries.ts";
import { issue, pack } from "../settings/shared/certificateSamples.ts";
import { installCertificate } from "../settings/shared/installedCertificate.ts";
import { settleLetters } from "./letters.rules.ts";
import { readXmlFile } from "./shared/xmlFiles.ts";

const address = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "850",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endUf: "MG",
};
let shop: TestCompanies;
let chave = "";
let nfeId = "";
const ask = <T = { cce: CceJson }>(verb: string, path: string, body?: object) =>
  shop.call<T>(shop.as("loja.admin"), verb, path, body);

beforeAll(async () => {
  shop = await makeWholeCompanies([
    {
      id: "loja",
      name: "Loja",
      cpfCnpj: "12345678000195",
      ie: "0623079040081",
      simples: true,
      endCidadeCodigo: "3106200",
      ...address,
    },
  ]);
  const ana = shop.as("loja.admin");
  installCertificate(ana, pack([issue()]), "senha-a1");
  ana.records(TributacaoSchema).create({ nome: "Simples", cfopSaida: "5102" }, "plain");
  const config = newConfig();
  ana
    .records(ConfigSchema)
    .create(
      { ...config, nome: "Loja", dfe: { ...config.dfe, regimeTributario: "SIMPLES", tributacaoId: "plain" } },
      "loja",
    );
  const pessoa = { nome: "Mercearia", cpfCnpj: "11444777000161", endCidadeCod: "3106200", ...address };
  const produtos = [
    { codigo: "1", produtoNomeNfe: "Cimento", un: "SC", quantidade: 1, valorUnitario: 38.9, ncm: "25232910" },
  ];
  const { nfe } = await ask<{ nfe: NfeJson }>("POST", "/nfe", { nfe: { pessoa, naturezaOperacao: "VENDA", produtos } });
  ({
    nfe: { chave = "", id: nfeId = "" },
  } = await ask<{ nfe: NfeJson }>("POST", `/nfe/${nfe.id}/emitir`));
});
afterAll(() => shop.close());

const write = async (correcao: string) => (await ask("POST", "/cce", { cce: { chave, correcao } })).cce.id!;
const send = async (id: string) => (await ask("POST", `/cce/${id}/enviar`)).cce;
const sefaz = (mode: "ok" | "silent" | "down" | "refusing") =>
  switchCounterpart(shop.as("loja.admin").store, "sefaz", { mode, seconds: 0, code: "596", text: "Fora do prazo" });

it("letters of a note are counted, each registered once whatever gets lost", async () => {
  expect(await outcome(write("curta"))).toContain("15 caracteres");
  expect(
    await outcome(ask("POST", "/cce", { cce: { chave: "31".padEnd(44, "1"), correcao: "Volumes: 12 em vez de 10" } })),
  ).toContain("chave de uma NF-e");
  const first = await write("Volumes: 12\nem vez de 10");
  const twice = await Promise.all([send(first), send(first)]);
  expect(twice.map(({ sequencia, situacao, correcao }) => [sequencia, situacao, correcao])).toEqual(
    Array(2).fill([1, "AUTORIZADA", "Volumes: 12 em vez de 10"]),
  );

  const second = await write("Transportadora: Rápido Mineiro");
  sefaz("down");
  expect(await outcome(send(second))).toContain("não respondeu");
  await ask("PUT", "/cce", {
    id: second,
    cce: { correcao: "Transportadora: Rápido Paulista" },
    updateMask: { paths: ["correcao"] },
  });
  sefaz("silent");
  expect(await outcome(send(second))).toContain("não respondeu");
  // It may stand there already: another text must not pass for it.
  expect(
    await outcome(
      ask("PUT", "/cce", {
        id: second,
        cce: { correcao: "Outra coisa qualquer" },
        updateMask: { paths: ["correcao"] },
      }),
    ),
  ).toContain("ainda não respondeu");
  sefaz("ok");
  const { store } = shop.as("loja.admin");
  const month = today().slice(0, 7);
  await deliverXmls(
    store,
    "loja",
    [month],
    async () => {},
    () => "sent",
  );
  expect(await send(second)).toMatchObject({
    sequencia: 2,
    situacao: "AUTORIZADA",
    correcao: "Transportadora: Rápido Paulista",
  });
  // The accountant's files lack it.
  expect(xmlDeliveredAt(store, "loja", month)).toBeUndefined();
  const { nfe } = await ask<{ nfe: NfeJson }>("GET", `/nfe/${nfeId}`);
  expect(nfe.eventos?.filter(({ codigo }) => codigo === "110110")).toHaveLength(2);
  expect(readXmlFile(shop.as("loja.admin").store, "loja", "corrected", `${chave}-2`)).toContain(
    "<xCorrecao>Transportadora: Rápido Paulista</xCorrecao>",
  );
  expect(await outcome(ask("DELETE", `/cce/${first}`))).toContain("não muda mais");
  const mail = (user: string) => {
    const { caller, store } = shop.as("loja.admin");
    const sender = new Context(store, { ...caller, user: { ...caller.user, id: user, name: user } });
    const letter = { id: second, email: "fiscal@mercearia.example" };
    return outcome(shop.call(sender, "POST", "/cce/envia-pdf-email", letter));
  };
  await mail("Ana");
  expect(await mail("Bruno")).toContain("Ana acabou de enviar");
  expect(mailsTo(shop.as("loja.admin").store, "fiscal@mercearia.example")).toHaveLength(1);
});

it("a letter on its way keeps a cancellation out, until its answer is found by itself", async () => {
  const cancel = () =>
    outcome(ask("POST", `/nfe/${nfeId}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" }));
  const id = await write("Espécie dos volumes: caixas");
  sefaz("silent");
  expect(await outcome(send(id))).toContain("não respondeu");
  sefaz("ok");
  expect(await cancel()).toContain("carta de correção desta nota ainda espera");
  await settleLetters(shop.as("loja.admin").store);
  expect((await ask("GET", `/cce/${id}`)).cce.situacao).toBe("AUTORIZADA");
});

it("a letter that is refused when nobody waits for it any more is told to who sent it", async () => {
  const id = await write("Marca dos volumes: Serra Azul");
  vi.useFakeTimers({ now: Date.now() + 40 * 86_400_000, toFake: ["Date"] });
  sefaz("silent");
  expect(await outcome(send(id))).toContain("não respondeu");
  sefaz("ok");
  await settleLetters(shop.as("loja.admin").store);
  vi.useRealTimers();
  expect(inboxOf(shop.as("loja.admin"), "loja.admin").at(-1)).toMatchObject({
    title: expect.stringContaining("Carta de correção da NF-e 1 recusada"),
    body: expect.stringContaining("596"),
  });
});

it("a refused letter tells why and can be mended; a cancelled note takes none", async () => {
  const id = await write("Peso bruto: 50 kg em vez de 5 kg");
  sefaz("refusing");
  expect(await outcome(send(id))).toContain("Rejeicao 596");
  sefaz("ok");
  expect((await ask("GET", `/cce/${id}`)).cce).toMatchObject({ situacao: "DIGITADA", rejeicoes: [{ cstat: "596" }] });
  await ask("POST", `/nfe/${nfeId}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" });
  expect(await outcome(send(id))).toContain("CANCELADA");
});
