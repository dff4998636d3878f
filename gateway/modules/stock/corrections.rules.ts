/** Corrections of stock movements: saving finds the movements, and applying the correction moves them, once. */
import {
  CorrecaoMovimentoSchema,
  CorrecaoMovimentoService,
  type AlteracaoJson,
  type CorrecaoMovimentoJson,
} from "#schema/correcaomovimento/correcao_movimento_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { round } from "../../../src/core/money/money.ts";
import { activeVariations } from "../../../src/modules/products/shared/variations.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { balanceAt } from "./balances.ts";
import { changeOf, correctable, correctMovements, demandSameKind } from "./shared/corrections.ts";
import { refuseKit } from "./shared/kits.ts";
import { stockLocation } from "./shared/locations.ts";

/** Limit of movements; a later start date finds fewer. */
const MOST = 5000;
const corrections = (context: Context) => context.records(CorrecaoMovimentoSchema);
const isDone = ({ situacao }: CorrecaoMovimentoJson) => situacao === "SITUACAO_EFETIVADA";

/** The search criteria of a correction. */
const criteria = ({ produtoOrigemId, estoqueOrigemId, tipoMovimento = [], dataInicial }: CorrecaoMovimentoJson) =>
  JSON.stringify([produtoOrigemId, estoqueOrigemId, tipoMovimento.map(({ nome }) => nome).sort(), dataInicial ?? ""]);

function movementsOf(
  context: Context,
  { produtoOrigemId = "", estoqueOrigemId = "", tipoMovimento = [], dataInicial }: CorrecaoMovimentoJson,
): AlteracaoJson[] {
  const kinds = tipoMovimento.map(({ nome = "" }) => nome);
  if (!kinds.length || kinds.some((kind) => kind !== "ENTRADA" && kind !== "SAIDA"))
    throw invalid("Escolha entradas, saídas ou ambas.", "correcaoMovimento.tipoMovimento");
  const found: AlteracaoJson[] = [];
  const query = {
    match: { produtoId: produtoOrigemId, estoqueId: estoqueOrigemId, tipo: kinds },
    conditions: dataInicial ? [{ fieldName: "createdAt", operator: "GTE" as const, value: dataInicial }] : [],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" as const }],
  };
  for (const movement of context.records(MovimentoEstoqueSchema).iterate(query)) {
    if (!correctable(movement)) continue;
    if (found.length === MOST)
      throw invalid(
        `São mais de ${MOST.toLocaleString("pt-BR")} movimentos. Informe uma data inicial mais recente.`,
        "correcaoMovimento.dataInicial",
      );
    found.push(changeOf(movement));
  }
  return found;
}

/** Prepares a correction for storing, with current names and balances, and the parts chosen by the user. */
function settled(context: Context, sent: CorrecaoMovimentoJson, stored?: CorrecaoMovimentoJson): CorrecaoMovimentoJson {
  const { produtoOrigemId = "", produtoDestinoId = "", estoqueOrigemId = "", estoqueDestinoId = "" } = sent;
  const [from, to] = [produtoOrigemId, produtoDestinoId].map((id) => context.records(ProdutoSchema).find(id));
  if (!from || !to) throw notFound("O produto não está mais no cadastro.");
  for (const id of [estoqueOrigemId, estoqueDestinoId]) stockLocation(context, id);
  if (activeVariations(to).length)
    throw invalid(
      `Escolha a variação de ${to.nome}: o estoque é de cada uma delas.`,
      "correcaoMovimento.produtoDestinoId",
    );
  if (produtoOrigemId === produtoDestinoId && estoqueOrigemId === estoqueDestinoId)
    throw invalid("Origem e destino são iguais: mude o produto ou o local.", "correcaoMovimento.produtoDestinoId");
  demandSameKind(context, produtoOrigemId, produtoDestinoId);
  refuseKit(to, "correcaoMovimento.produtoDestinoId");

  // After the user has checked the list, add no new movements.
  const isSameSearch = stored && criteria(stored) === criteria(sent);
  const chosen = new Map(sent.alteracoes?.map(({ id, quantidade }) => [id, quantidade]));
  const alteracoes = (isSameSearch ? (stored.alteracoes ?? []) : movementsOf(context, sent)).map((line) => ({
    ...line,
    quantidade: round(
      Math.min(isSameSearch ? (chosen.get(line.id) ?? 0) : line.quantidade!, line.quantidadeMovimento ?? 0),
      6,
    ),
  }));
  const moved = alteracoes.reduce(
    (sum, { tipo, quantidade = 0 }) => sum + (tipo === "SAIDA" ? quantidade : -quantidade),
    0,
  );
  const [held, there] = [
    balanceAt(context, produtoOrigemId, estoqueOrigemId),
    balanceAt(context, produtoDestinoId, estoqueDestinoId),
  ];
  return {
    ...sent,
    alteracoes,
    produtoOrigemNome: from.nome,
    produtoOrigemQuantidadeInicial: held,
    produtoOrigemQuantidadeFinal: round(held + moved, 6),
    produtoDestinoNome: to.nome,
    produtoDestinoQuantidadeInicial: there,
    produtoDestinoQuantidadeFinal: round(there - moved, 6),
  };
}

rule(CorrecaoMovimentoService.method.create, ({ correcaoMovimento: sent = {} }, context) => {
  const { user } = context.caller;
  const record = {
    ...settled(context, sent),
    situacao: "SITUACAO_PENDENTE",
    usuarioId: user?.id,
    usuarioNome: user?.name,
  } as const;
  return { correcaoMovimento: corrections(context).create(record) };
});

rule(CorrecaoMovimentoService.method.update, ({ id = "", correcaoMovimento = {}, updateMask }, context) =>
  context.transaction(() => {
    const stored = corrections(context).get(id || correcaoMovimento.id || "");
    const next = changed(CorrecaoMovimentoSchema, stored, correcaoMovimento, updateMask);
    if (isDone(stored)) {
      // Applied already: a retry after a lost answer changes nothing.
      if (updateMask?.paths?.every((path) => path === "id")) return { correcaoMovimento: stored };
      throw new Refusal(409, "EFETIVADA", "Esta correção já foi efetivada e não muda mais.");
    }
    const { user } = context.caller;
    const record = { ...settled(context, next, stored), usuarioUpdateId: user?.id, usuarioUpdateNome: user?.name };
    return { correcaoMovimento: corrections(context).update(stored.id!, record) };
  }),
);

rule(CorrecaoMovimentoService.method.delete, (request, context, generic) => {
  const correction = corrections(context).get(request.id ?? "");
  if (isDone(correction))
    throw invalid("Uma correção efetivada não pode ser excluída. Para desfazê-la, faça a correção contrária.");
  return generic({ id: correction.id });
});

rule(CorrecaoMovimentoService.method.list, (request, _context, generic) => {
  const answer = generic(request);
  return {
    ...answer,
    correcaoMovimentoList: answer.correcaoMovimentoList?.map(({ alteracoes: _, ...correction }) => correction),
  };
});

function effect(context: Context, correction: CorrecaoMovimentoJson): CorrecaoMovimentoJson {
  const {
    id = "",
    motivo = "",
    produtoOrigemId = "",
    estoqueOrigemId = "",
    produtoDestinoId = "",
    estoqueDestinoId = "",
  } = correction;
  const changes = (correction.alteracoes ?? []).flatMap(({ id: movementId = "", quantidade = 0 }) =>
    quantidade > 0 ? [{ id: movementId, quantidade }] : [],
  );
  if (!changes.length)
    throw invalid("Nenhum movimento a corrigir: confira o produto, o local, os tipos e a data inicial.");
  for (const { id: movementId, quantidade } of changes) {
    const movement = context.records(MovimentoEstoqueSchema).get(movementId);
    if (correctable(movement) < quantidade)
      throw invalid(
        `O movimento de "${movement.referencia ?? ""}" mudou desde que esta correção foi salva. Faça a busca de novo, e confira as quantidades.`,
      );
  }
  const balances = () => [
    balanceAt(context, produtoOrigemId, estoqueOrigemId),
    balanceAt(context, produtoDestinoId, estoqueDestinoId),
  ];
  const [held, there] = balances();
  correctMovements(context, { origemId: id, referencia: "Correção de movimento", motivo }, changes, {
    produtoId: produtoDestinoId,
    estoqueId: estoqueDestinoId,
  });
  const [heldNow, thereNow] = balances();
  return {
    ...correction,
    produtoOrigemQuantidadeInicial: held,
    produtoOrigemQuantidadeFinal: heldNow,
    produtoDestinoQuantidadeInicial: there,
    produtoDestinoQuantidadeFinal: thereNow,
    situacao: "SITUACAO_EFETIVADA",
    usuarioEfetivarId: context.caller.user?.id,
    usuarioEfetivarNome: context.caller.user?.name,
  };
}

rule(CorrecaoMovimentoService.method.efetivar, ({ id = "" }, context) => {
  const stored = corrections(context).get(id);
  try {
    const correcaoMovimento = context.transaction(() => {
      const correction = corrections(context).get(id);
      return isDone(correction) ? correction : corrections(context).update(id, effect(context, correction));
    });
    return { status: "OK", message: "Correção efetivada.", correcaoMovimento };
  } catch (refusal) {
    if (!(refusal instanceof Refusal)) throw refusal;
    return { status: "ERRO", message: refusal.message, correcaoMovimento: stored };
  }
});
