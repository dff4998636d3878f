/** Movements typed by users go through the same door as all others: none is changed in its amount, or gone without a trace. */
import { CaixaSchema, CaixaService } from "#schema/caixa/caixa_pb.js";
import { MovimentoCaixaSchema, MovimentoCaixaService } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { SALES_ACCOUNT } from "./shared/accounts.ts";
import { postMovement, reverseMovement } from "./shared/movements.ts";

rule(MovimentoCaixaService.method.create, ({ movimentoCaixa = {} }, context) => {
  const { caixa, caixaNome, valor, operacao, descricao, ...details } = movimentoCaixa;
  if (!descricao?.trim()) throw invalid("Informe a descrição do lançamento.", "movimentoCaixa.descricao");
  const id = newId();
  const size = Math.abs(toCents(valor));
  const isExit = operacao ? operacao === "d" : Number(valor) < 0;
  const { pessoaId, pessoaNome, planoContaId, planoContaNome, centroCustoId, centroCustoNome, tipoPagamento, formaPagamentoId, formaPagamentoNome } = details;
  const { tipoMoeda, obs, docNumber, competence, dataHoraInicial, dataHoraFinal } = details;
  return {
    movimentoCaixa: postMovement(context, {
      pessoaId, pessoaNome, planoContaId, planoContaNome, centroCustoId, centroCustoNome, tipoPagamento, formaPagamentoId, formaPagamentoNome,
      tipoMoeda, obs, docNumber, competence, dataHoraInicial, dataHoraFinal,
      descricao: descricao.trim(),
      account: caixa || caixaNome,
      amount: isExit ? -size : size,
      source: "MANUAL",
      sourceId: id,
      key: id,
    }),
  };
});

/** What may be said differently of a movement that has happened. */
const details = ["descricao", "planoContaId", "planoContaNome", "centroCustoId", "centroCustoNome", "obs", "docNumber", "competence", "pessoaId", "pessoaNome"] as const;

rule(MovimentoCaixaService.method.update, ({ id = "", movimentoCaixa = {} }, context) => {
  const records = context.records(MovimentoCaixaSchema);
  const stored = records.get(id || movimentoCaixa.id || "");
  const isOther = (movimentoCaixa.caixa && movimentoCaixa.caixa !== stored.caixa) || Math.abs(toCents(movimentoCaixa.valor)) !== Math.abs(toCents(stored.valor));
  if (isOther) throw invalid("O valor e a conta de um lançamento não mudam. Exclua o lançamento e faça outro.", "movimentoCaixa.valor");
  const changes = Object.fromEntries(details.map((member) => [member, movimentoCaixa[member]]));
  return { movimentoCaixa: records.update(stored.id!, { ...stored, ...changes }) };
});

rule(MovimentoCaixaService.method.delete, ({ id = "" }, context) => {
  const { source, reversesId } = context.records(MovimentoCaixaSchema).get(id);
  if (source !== "MANUAL" || reversesId) throw invalid("Este lançamento veio de outro registro, como uma venda ou um título. Cancele o pagamento lá.");
  reverseMovement(context, id, "Excluído");
  return { id };
});

rule(CaixaService.method.create, ({ caixa = {} }, _context, generic) => generic({ caixa: withMaskedCard(caixa) }));
rule(CaixaService.method.update, ({ caixa = {}, ...request }, context, generic) => {
  const stored = context.records(CaixaSchema).get(request.id || caixa.id || "");
  const paths = request.updateMask?.paths ?? [];
  if (stored.nome === SALES_ACCOUNT && caixa.nome !== SALES_ACCOUNT && (!paths.length || paths.includes("nome"))) {
    throw invalid(`A conta "${SALES_ACCOUNT}" recebe as vendas e mantém o nome.`, "caixa.nome");
  }
  return generic({ ...request, caixa: withMaskedCard(caixa) });
});

/** Of a card, nothing is kept with which somebody could pay. */
function withMaskedCard<Account extends { card?: { cardNumber?: string; cardCvv?: string } }>(account: Account): Account {
  if (!account.card) return account;
  const digits = (account.card.cardNumber ?? "").replace(/\D/g, "").slice(-4);
  return { ...account, card: { ...account.card, cardNumber: digits && `**** ${digits}`, cardCvv: "" } };
}

rule(CaixaService.method.delete, ({ id = "", ...request }, context, generic) => {
  const { nome, saldo } = context.records(CaixaSchema).get(id);
  if (nome === SALES_ACCOUNT) throw invalid(`A conta "${SALES_ACCOUNT}" recebe as vendas e não pode ser excluída.`);
  if (toCents(saldo) !== 0) throw invalid(`A conta "${nome}" ainda tem saldo. Transfira o dinheiro antes de excluir.`);
  return generic({ ...request, id, hard: false });
});
