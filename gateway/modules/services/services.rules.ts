/** The register of services. */
import {
  ServicoSchema,
  ServicoService,
  type ImportServicoRequestJson,
  type ServicoJson,
} from "#schema/servico/servico_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { fromCents, lineTotal } from "../../../src/core/money/money.ts";
import { checkTwins } from "../../../src/modules/services/shared/fields.ts";
import { goneOf } from "../../core/colleagues.ts";
import { type Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { forbidden, invalid, Refusal } from "../../core/errors.ts";
import { fold, speaksOf } from "../../core/filter.ts";
import { oneByOne, takeManyLines } from "../../core/imports.ts";
import { isObject, type JsonObject } from "../../core/protoJson.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { followRecords } from "../../core/records.ts";
import { whileRunning } from "../../core/starting.ts";
import { rule } from "../../core/rules.ts";
import { demandFewInside } from "../products/shared/partsInside.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { moduleServices } from "./moduleServices.ts";

const { method } = ServicoService;
const services = (context: Context) => context.records(ServicoSchema);

const keyed = (text = "") => fold(text.trim());

/** Add `valorVenda`, so that services have the same price member as products. */
const shown = (servico: ServicoJson): ServicoJson => ({ ...servico, valorVenda: servico.valorUnitario });

function settled(servico: ServicoJson): ServicoJson {
  const composicao = servico.composicao?.map((item) => ({
    ...item,
    total: fromCents(lineTotal(item.valorUnitario, item.quantidade)),
  }));
  return {
    ...servico,
    nome: servico.nome?.trim(),
    codigo: servico.codigo?.trim(),
    situacao: servico.situacao || "ATIVO",
    composicao,
  };
}

// --- The register

rule(method.list, ({ filter = {}, ids = [], ignoreSituacaoPadrao }, _context, generic) => {
  const { conditions = [] } = filter;
  const isForAll = ignoreSituacaoPadrao || ids.length || filter.ids?.length || speaksOf(filter, "situacao");
  const wanted = isForAll ? conditions : [...conditions, { fieldName: "situacao", value: "INATIVO", not: true }];
  return { servicoList: generic({ filter: { ...filter, conditions: wanted }, ids }).servicoList?.map(shown) };
});

rule(method.get, (request, _context, generic) => ({ servico: shown(generic(request).servico!) }));

/** Refuses a code that another service has. Unchanged ones are not checked: imported duplicates must not block other changes. */
function demandOwnCode(context: Context, { id, codigo }: ServicoJson, before: ServicoJson = {}): void {
  const isNews = codigo && keyed(codigo) !== keyed(before.codigo);
  const other = isNews
    ? services(context)
        .list({ match: { codigo } })
        .find((found) => found.id !== id)
    : undefined;
  if (other) throw new Refusal(409, "SERVICO_JA_CADASTRADO", `O código ${codigo} já está em ${other.nome}.`);
}
beforeRestoring(ServicoSchema, demandOwnCode);

/** Refuses a service that contains itself, directly or in its parts. */
function demandNoCircle(context: Context, { id, composicao }: ServicoJson): void {
  const known = new Set<string>();
  const waiting = [composicao];
  for (const parts of waiting)
    for (const { tipo, itemId = "" } of parts ?? []) {
      if (tipo === "PRODUTO" || known.has(itemId)) continue;
      if (itemId === id) throw invalid("Um serviço não pode fazer parte dele mesmo.", "servico.composicao");
      known.add(itemId);
      waiting.push(services(context).find(itemId)?.composicao);
    }
}

function saved(context: Context, save: () => ServicoJson, before: ServicoJson = {}): { servico: ServicoJson } {
  return context.transaction(() => {
    const servico = save();
    demandOwnCode(context, servico, before);
    demandNoCircle(context, servico);
    demandFewInside(context, servico, before);
    return { servico: shown(servico) };
  });
}

rule(method.create, ({ servico = {} }, context, generic) =>
  saved(context, () => generic({ servico: settled(servico) }).servico!),
);

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

rule(method.update, ({ id = "", servico = {}, updateMask }, context, generic) => {
  const target = id || servico.id || "";
  const next = updateMask?.paths?.length ? servico : settled({ ...servico, id: target });
  return saved(
    context,
    () => generic({ id: target, servico: next, updateMask }).servico!,
    services(context).find(target),
  );
});

rule(method.clone, ({ id = "" }, context) => {
  const { module: _, ecommerce, ...servico } = services(context).get(id);
  const copy = {
    ...servico,
    nome: `${servico.nome!.slice(0, 140)} (cópia)`,
    codigo: "",
    // A copy gets its own address in the store once it is offered there.
    ...(ecommerce && { ecommerce: { ...ecommerce, slug: "", availableOnline: false } }),
  };
  return { servico: shown(services(context).create(copy)) };
});

// --- Bulk changes

rule(method.alteracoesConjuntas, ({ filtro, tributacao, codigoServico, cnaeCodigo }, context) => {
  const ids = [...new Set(filtro?.ids)];
  if (!ids.length) throw invalid("É necessário informar ao menos um serviço para alteração.", "filtro.ids");
  const profile = tributacao?.id ? context.records(TributacaoSchema).find(tributacao.id) : undefined;
  if (tributacao?.id && !profile) throw invalid("A tributação escolhida não está mais no cadastro.", "tributacao.id");
  const changes = {
    ...(profile && { tributacaoId: profile.id, tributacaoNome: profile.nome }),
    ...(codigoServico?.id && {
      codigoServicoId: codigoServico.id,
      codigoServicoCodigo: codigoServico.codigo,
      codigoServicoNome: codigoServico.nome,
    }),
    ...(cnaeCodigo && { cnaeCodigo }),
  };
  if (!Object.keys(changes).length) throw invalid("Informe ao menos uma alteração para os serviços selecionados.");
  const records = services(context);
  const found = records.list({ ids });
  context.transaction(() => {
    for (const servico of found)
      records.update(servico.id!, { ...servico, tributacao: { ...servico.tributacao, ...changes } });
  });
  const gone = goneOf(context, ServicoSchema, ids, "Um serviço");
  return {
    quantidadeAlterada: found.length,
    status: [`${countText(found.length, "serviço alterado", "serviços alterados")}.`, ...gone].join(" "),
  };
});

const isEmpty = (value: unknown) =>
  value == null || value === "" || value === 0 || value === false || (Array.isArray(value) && !value.length);

/** Values of the line, merged over the stored ones. */
function overlaid(known: JsonObject, brought: JsonObject): JsonObject {
  const filled = Object.entries(brought).filter(([, value]) => !isEmpty(value));
  return {
    ...known,
    ...Object.fromEntries(
      filled.map(([name, value]) => [
        name,
        isObject(value) ? overlaid((known[name] ?? {}) as JsonObject, value) : value,
      ]),
    ),
  };
}

/** Functions that tell running imports about services changed meanwhile. */
const learning = whileRunning(new Map<string, (servico: ServicoJson) => void>());
followRecords((store, { typeName }, { org, id }) => {
  const learn = typeName === ServicoSchema.typeName ? learning.get(org) : undefined;
  const entry = learn && store.get(typeName, org, id);
  if (entry && !entry.deletedAt) learn(entry.data as ServicoJson);
});

async function importServices(
  context: Context,
  { validateOnly, updateIfExists, servicos = [] }: ImportServicoRequestJson,
) {
  if (updateIfExists) context.demand("cadastros.servico.altera");
  const records = services(context);
  const known = new Map<string, ServicoJson>();
  const learn = (servico: ServicoJson) => {
    if (servico.codigo) known.set(`código ${keyed(servico.codigo)}`, servico);
    known.set(keyed(servico.nome), servico);
  };
  learning.set(context.orgId, learn);
  for (const servico of records.iterate()) learn(servico);
  const lines = servicos.map((record, index) => ({ line: index + 1, record, problems: [] as string[] }));
  checkTwins(lines);
  const { created, updated, unchanged, refused } = await takeManyLines(
    context,
    lines,
    ({ id: _own, ...brought }, problems) => {
      if (!brought.nome?.trim()) problems.push("falta o nome");
      if (problems.length) return undefined;
      const found = brought.codigo ? known.get(`código ${keyed(brought.codigo)}`) : known.get(keyed(brought.nome));
      const stored = found && records.find(found.id!);
      if (!stored) {
        learn(records.create(settled(brought)));
        return "created";
      }
      const next = overlaid(stored as JsonObject, brought as JsonObject) as ServicoJson;
      if (!updateIfExists || isSame(next, stored)) return "unchanged";
      learn(records.update(stored.id!, settled(next)));
      return "updated";
    },
    { validateOnly },
  );
  const validationErrors = refused.map(
    ({ line, record, message }) => `Linha ${line}${record.nome?.trim() ? ` (${record.nome})` : ""}: ${message}`,
  );
  return {
    report: {
      createdCount: created,
      updatedCount: updated,
      unchangedCount: unchanged,
      failedCount: refused.length,
      validationErrors,
    },
  };
}

rule(method.import, async (request, context) =>
  oneByOne(context, "services", () => importServices(context, request).finally(() => learning.delete(context.orgId))),
);

rule(method.report, async ({ tipoRelatorio, listServicoRequest: { filter: asked = {}, ids = [] } = {} }, context) => {
  const filter = { ...asked, ids: [...(asked.ids ?? []), ...ids], limit: 0, page: 0, skip: 0 };
  const data = services(context).list(filter).map(shown);
  return { response: await reportAnswer(context, { modulo: "servico_relatorios", name: tipoRelatorio, filter, data }) };
});

// --- Services for this application's modules

rule(method.sincronizarModulos, ({ atualizarPrecos }, context) => {
  if (context.orgId !== MAKER && !context.orgs.get(context.orgId).revenda) {
    throw forbidden("Somente a fabricante do sistema e as revendas vendem os módulos dele.");
  }
  const records = services(context);
  context.transaction(() => {
    for (const { slug, title, price } of moduleServices) {
      const stored = records.first({ match: { "module.slug": slug } });
      if (!stored) {
        records.create({
          nome: `Módulo ${title}`,
          un: "MÊS",
          situacao: "ATIVO",
          valorUnitario: price,
          module: { slug },
        });
      } else if (stored.nome !== `Módulo ${title}` || (atualizarPrecos && stored.valorUnitario !== price)) {
        records.update(stored.id!, {
          ...stored,
          nome: `Módulo ${title}`,
          ...(atualizarPrecos && { valorUnitario: price }),
        });
      }
    }
  });
  return { allModules: moduleServices.map(({ slug: _slug, price: _price, ...module }) => module) };
});
