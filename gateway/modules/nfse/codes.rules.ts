/** Service codes and operation indicators: the system's standard rows, and the company's own. */
import {
  IndOperacaoSchema,
  IndOperacaoService,
  type IndOperacaoJson,
} from "#schema/nfseindoperacao/nfseindoperacao_pb.js";
import { ServicoSchema, ServicoService, type ServicoJson } from "#schema/nfseservico/nfseservico_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema as SoldServiceSchema } from "#schema/servico/servico_pb.js";
import { decodeText } from "../../../src/core/format/encoding.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { indicatorColumns, serviceCodeColumns, wholeServiceCode } from "../../../src/modules/nfse/shared/codeFields.ts";
import { reportText } from "../../../src/modules/tax/shared/importReport.ts";
import { invalid } from "../../core/errors.ts";
import { readTable, takeManyLines } from "../../core/imports.ts";
import { changed } from "../../core/registers.ts";
import { path, rule } from "../../core/rules.ts";
import { atStart } from "../../core/starting.ts";
import { livesOn } from "../../core/uses.ts";
import { activities } from "./data/activities.ts";
import { fillCodes, indicatorTable, serviceCodeTable } from "./shared/codes.ts";

atStart(fillCodes);

livesOn({
  of: ServicoSchema,
  by: SoldServiceSchema,
  at: "tributacao.codigoServicoId",
  words: ["o serviço", "serviços"],
});
livesOn({ of: ServicoSchema, by: ProdutoSchema, at: "servicoNfse.codigoServicoId", words: ["o produto", "produtos"] });
livesOn({
  of: ServicoSchema,
  by: ConfigSchema,
  at: "dfe.nfseConfig.servicoPadrao.codigoServicoId",
  words: ["o serviço padrão das configurações", ""],
});

const textOf = (base64: string, member: string): string => {
  if (!base64) throw invalid("Escolha o arquivo da tabela.", member);
  return decodeText(Buffer.from(base64, "base64"));
};

// --- Service codes

function checkedCode(row: ServicoJson): ServicoJson {
  const whole = wholeServiceCode(row);
  if (whole.codigoNacional?.length !== 6)
    throw invalid(
      "O código de tributação nacional tem seis dígitos, como 140101.",
      "listaNacional.codigoTributacaoNacional",
    );
  const wrong = whole.cnaes?.find((code) => !/^\d{7}$/.test(code));
  if (wrong) throw invalid(`O CNAE "${wrong}" não tem sete dígitos.`, "cnaes");
  return whole;
}

/** Searches numbers such as "14.01" or "1.07" as the beginning of a code. */
const codeIn = (main = ""): string => {
  const [item, ...rest] = main.trim().split(".");
  return /^\d[\d.]*$/.test(main.trim()) && item.length <= 6
    ? (rest.length ? item.padStart(2, "0") : item) + rest.join("")
    : "";
};

rule(ServicoService.method.list, ({ ids, cnaes = [], filter = {} }, context) => {
  const conditions = cnaes.length
    ? [
        ...(filter.conditions ?? []),
        {
          fieldName: "cnaes",
          operator: "IN" as const,
          value: `'${cnaes.map(onlyNumber).join("','")}'`,
        },
      ]
    : filter.conditions;
  const table = serviceCodeTable(context);
  const code = codeIn(filter.main);
  const named = code
    ? table.list(
        {
          ...filter,
          main: "",
          conditions: [
            ...(conditions ?? []),
            { fieldName: "codigoNacional", operator: "GTE", value: code },
            { fieldName: "codigoNacional", operator: "LTE", value: code.padEnd(6, "9") },
          ],
        },
        ids,
      )
    : [];
  return {
    servicoList: named.length || (code && Number(filter.page) > 1) ? named : table.list({ ...filter, conditions }, ids),
  };
});
rule(ServicoService.method.get, ({ id }, context) => ({ servico: serviceCodeTable(context).get(id) }));
rule(ServicoService.method.create, ({ servico = {} }, context) => ({
  servico: serviceCodeTable(context).create(checkedCode(servico)),
}));
rule(ServicoService.method.update, ({ id, servico = {}, updateMask }, context) => ({
  servico: serviceCodeTable(context).update(id || servico.id, (before) =>
    checkedCode(changed(ServicoSchema, before, servico, updateMask)),
  ),
}));
rule(ServicoService.method.delete, ({ id }, context) => (serviceCodeTable(context).remove(id!), {}));

rule(ServicoService.method.import, async ({ arquivoBase64 = "", substituirExistente }, context) => {
  const table = serviceCodeTable(context);
  const lines = readTable(textOf(arquivoBase64, "arquivoBase64"), serviceCodeColumns, "arquivoBase64");
  const taken = await takeManyLines(context, lines, (row) => {
    const whole = checkedCode(row);
    return !substituirExistente && table.find(whole.codigoNacional!) ? "unchanged" : table.take(whole);
  });
  return { result: reportText(taken) };
});

// --- Indicators

function checkedIndicator(row: IndOperacaoJson): IndOperacaoJson {
  if (!/^\d{6}$/.test(row.codigoIndop ?? "")) throw invalid("O código do indicador tem seis dígitos.", "codigoIndop");
  return row;
}

rule(IndOperacaoService.method.list, ({ ids, filter }, context) => ({
  indOperacaoList: indicatorTable(context).list(filter, ids),
}));
rule(IndOperacaoService.method.get, ({ id, codigoIndop }, context) => ({
  indOperacao: indicatorTable(context).get(id || codigoIndop),
}));
rule(IndOperacaoService.method.create, ({ indOperacao = {} }, context) => ({
  indOperacao: indicatorTable(context).create(checkedIndicator(indOperacao)),
}));
rule(IndOperacaoService.method.update, ({ id, indOperacao = {}, updateMask }, context) => ({
  indOperacao: indicatorTable(context).update(id || indOperacao.id, (before) =>
    checkedIndicator(changed(IndOperacaoSchema, before, indOperacao, updateMask)),
  ),
}));
rule(IndOperacaoService.method.delete, ({ id }, context) => (indicatorTable(context).remove(id!), {}));

rule(IndOperacaoService.method.import, async ({ arquivoBase64 = "" }, context) => {
  const table = indicatorTable(context);
  const lines = readTable(textOf(arquivoBase64, "arquivoBase64"), indicatorColumns, "arquivoBase64");
  return { result: reportText(await takeManyLines(context, lines, (row) => table.take(checkedIndicator(row)))) };
});

// --- Activities

/** Simulates the public service of economic activities, with those of the listed services. */
path(
  "GET",
  "/v2/cnae/subclasses/{codigo}",
  ({ codigo }) => (activities[String(codigo)] ? [{ id: String(codigo), descricao: activities[String(codigo)] }] : []),
  { public: true },
);
