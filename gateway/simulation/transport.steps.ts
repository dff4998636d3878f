import type { CteJson } from "#schema/cte/cte_pb.js";
import { newId } from "../core/records.ts";
import { keyFor } from "../modules/transport/testing.ts";
import { COMPLEMENT, freights, NORMAL, SUBSTITUTE, type Freight } from "./transport.ts";
import { reais } from "./paper.ts";
import { step } from "./story.ts";
import { perTown, type Town } from "./town.ts";

const party = (nome: string, documento: string) => ({
  ...{ nome, documento, ie: "ISENTO", endereco: "Rua das Flores", numero: "10", bairro: "Centro" },
  ...{ cidade: "Belo Horizonte", cidadeCodigo: 3106200, uf: "MG", cep: "30112010" },
});
/** The notes of the goods, which their sender has issued. */
const goods = perTown(() => ({ notes: 0 }));
const [FREIGHT, TOLL] = [2, 3];

/** Issues the bill of lading: freight and toll are typed one after the other. */
async function issue(town: Town, tipoCte: number, price: number, toll: number, earlier?: Freight): Promise<Freight> {
  const { cte } = await town.call<{ cte: CteJson }>("Ana", "POST", "/cte", {
    cte: {
      ...{ serie: 1, tipoCte, cfop: "6353", naturezaOperacao: "Transporte", produtoPredominante: "Café" },
      ...{ municipioInicioCodigo: 3106200, municipioInicioNome: "Belo Horizonte", ufInicio: "MG" },
      ...{ municipioFimCodigo: 3550308, municipioFimNome: "São Paulo", ufFim: "SP" },
      ...{ valorCarga: 1640, pesoTotal: 120, rntrc: "12345678", icmsCst: "00", icmsPIcms: 12 },
      tomador: { servico: "TOMADOR_SERVICO_REMETENTE" },
      remetente: party("Torrefação", "11444777000161"),
      destinatario: party("Mercearia", "11222333000181"),
    },
  });
  const add = (list: string, body: object) => town.call("Ana", "POST", `/cte/${list}`, { cteId: cte.id, ...body });
  for (const [tipo, cents] of [
    [FREIGHT, price],
    [TOLL, toll],
  ])
    if (cents) await add("componentes-prestacao", { componente: { id: newId(), tipo, valor: cents / 100 } });
  const keys = [
    ...(tipoCte === COMPLEMENT ? [] : [keyFor("55", ++goods(town).notes)]),
    ...(earlier ? [earlier.key] : []),
  ];
  for (const chave of keys) await add("documentos-referenciados", { documento: { id: newId(), chave } });
  const { cte: sent } = await town.call<{ cte: CteJson }>("Ana", "POST", `/cte/${cte.id}/emitir`);
  return { id: cte.id!, key: sent.chave!, price, toll };
}
const standing = (town: Town) => freights(town).filter(({ isReplaced, isCancelled }) => !isReplaced && !isCancelled);
const textOf = (town: Town, freight: Freight) => `freight ${freights(town).indexOf(freight) + 1}`;

export const carryFreight = step<{ price: number; toll: number }>({
  weight: 2,
  draw: (choice) => ({ price: choice.number(1, 99) * 1001, toll: choice.one([0, 4280]) }),
  says: ({ price, toll }) =>
    `The company carries coffee for ${reais(price)}${toll ? ` and ${reais(toll)} of tolls` : ""}, and Ana issues the CT-e.`,
  take: async ({ price, toll }, town) => void freights(town).push(await issue(town, NORMAL, price, toll)),
});

/** The truck had to wait, or the price was wrong. */
export const correctFreight = step<{ freight: Freight; price: number; isReplaced: boolean }>({
  weight: 2,
  draw: (choice, town) => ({
    freight: choice.one(standing(town).filter(({ adds }) => !adds)),
    price: choice.number(1, 50) * 999,
    isReplaced: choice.one([false, true]),
  }),
  says: ({ freight, price, isReplaced }, town) =>
    isReplaced
      ? `Ana replaces the CT-e of ${textOf(town, freight)} by one of ${reais(price)}.`
      : `The truck had to wait: Ana adds ${reais(price)} to ${textOf(town, freight)}.`,
  take: async ({ freight, price, isReplaced }, town) => {
    const made = await issue(town, isReplaced ? SUBSTITUTE : COMPLEMENT, price, 0, freight);
    freights(town).push({ ...made, [isReplaced ? "replaces" : "adds"]: freight });
    if (isReplaced) freight.isReplaced = true;
  },
});

export const cancelFreight = step<{ freight: Freight }>({
  weight: 1,
  draw: (choice, town) => ({ freight: choice.one(standing(town)) }),
  says: ({ freight }, town) => `Ana cancels the CT-e of ${textOf(town, freight)}.`,
  take: async ({ freight }, town) => {
    await town.call("Ana", "POST", `/cte/${freight.id}/cancelar`, { motivo: "Frete desfeito pelo cliente" });
    freight.isCancelled = true;
    // The one before it stands again.
    if (freight.replaces) freight.replaces.isReplaced = false;
  },
});
