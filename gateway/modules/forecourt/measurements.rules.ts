/*
 * Handles tank measurements from manual entry or the forecourt agent through to the stock
 * adjustment made from them. Both entry paths copy the product from the tank record, so a reading
 * keeps the fuel its tank held when it was stored. The adjustment adds up the readings of the
 * tanks holding that product, adds fuel already dispensed but not yet sold, and books the total
 * through the stock adjustment rules. The ajusteId on a measurement links these steps: once set,
 * it blocks edits and makes a repeated adjustment reuse the first one.
 */
import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { AjusteEstoqueService } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { MedicaoSchema, MedicaoService, type MedicaoJson } from "#schema/medicao/medicao_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { TanqueSchema, type TanqueJson } from "#schema/tanque/tanque_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { litres3 } from "../../../src/modules/forecourt/shared/fuel.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { noteRest } from "../../core/once.ts";
import { inPortions } from "../../core/pieces.ts";
import { callRule, callRuleNow, rule } from "../../core/rules.ts";
import { agentContext } from "./agent.ts";
import { fillUps, within } from "./fillUps.ts";
import { lastMeasurement } from "./shared/measurements.ts";

const HOUR = 3_600_000;
const measurements = (context: Context) => context.records(MedicaoSchema);
const tankOf = (context: Context, numero: number | undefined): TanqueJson | undefined =>
  context.records(TanqueSchema).first({ match: { numero } });

/**
 * Validates a measurement against its tank and returns a copy with the product taken from the
 * tank, overriding whatever the caller sent. Create and update share it, so both refuse with the
 * same messages.
 */
function completed(context: Context, medicao: MedicaoJson): MedicaoJson {
  const tank = tankOf(context, medicao.tanqueNumero);
  if (!tank) throw invalid(`O tanque ${medicao.tanqueNumero || ""} não está cadastrado.`, "medicao.tanqueNumero");
  const { capacidade = 0, nome } = tank;
  // A capacity of zero or none turns this check off, and a level exactly at capacity passes: with
  // 15000, a volume of 15000 is accepted and 15001 is refused.
  if (Number(capacidade) > 0 && Number(medicao.volume) > Number(capacidade))
    throw invalid(`O tanque ${nome || tank.numero} leva até ${quantityText(capacidade)} L.`, "medicao.volume");
  // The extra minute tolerates a client clock that runs slightly ahead of the server.
  if (medicao.dataHora && Date.parse(medicao.dataHora) > Date.now() + 60_000)
    throw invalid("A medição não pode ter uma hora que ainda não chegou.", "medicao.dataHora");
  return {
    ...medicao,
    produtoId: tank.produtoId,
    produtoNome: tank.produtoNome,
    dataHora: medicao.dataHora ?? new Date().toISOString(),
  };
}

// The origin and the empty ajusteId come after the spread, so a caller can neither pass off a
// manual entry as automatic nor create one already marked as adjusted.
rule(MedicaoService.method.create, ({ medicao = {} }, context) => ({
  medicao: measurements(context).create({ ...completed(context, medicao), origem: "MANUAL", ajusteId: "" }),
}));

rule(MedicaoService.method.update, (request, context, generic) =>
  context.transaction(() => {
    // The stored record decides, not the request, so leaving ajusteId out of the request does not
    // get round the lock.
    const stored = measurements(context).get(request.id || request.medicao?.id || "");
    if (stored.ajusteId) throw invalid("O estoque já foi ajustado por esta medição. Registre outra.");
    const { medicao = {} } = generic(request);
    // The checks run on the record generic returns, and the product is derived again because the
    // tank number may have changed.
    return { medicao: measurements(context).update(medicao.id!, completed(context, medicao), { version: false }) };
  }),
);

rule(MedicaoService.method.list, (request, _, generic) => {
  const { filter = {} } = request;
  // Newest first applies only when the caller gives no order; an empty orderBy list counts as
  // none.
  return generic({
    ...request,
    filter: {
      ...filter,
      orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "dataHora", direction: "DESC" }],
    },
  });
});

rule(MedicaoService.method.recebe, async ({ leituras = [] }, caller) => {
  const context = agentContext(caller);
  // A set, so three readings for unregistered tank 7 report it once. Such readings are skipped
  // without failing the rest of the batch.
  const unknown = new Set<number>();
  noteRest("again");
  await inPortions(
    leituras,
    (leitura) => {
      const { tanqueNumero = 0, dataHora } = leitura;
      const tank = tankOf(context, tanqueNumero);
      if (!tank) unknown.add(tanqueNumero);
      // Skip measurements that were stored already: the agent repeats them if the answer was lost.
      else if (!dataHora || !measurements(context).exists({ match: { tanqueNumero, dataHora } })) {
        // A reading without a time cannot be recognised as a repeat, so it is always stored,
        // stamped with the current time.
        measurements(context).create({
          ...leitura,
          produtoId: tank.produtoId,
          produtoNome: tank.produtoNome,
          dataHora: dataHora ?? new Date().toISOString(),
          origem: "AUTOMATICA",
        });
      }
    },
    (turn) => context.transaction(turn),
  );
  return { tanquesSemCadastro: [...unknown] };
});

/** Who has not paid by then drove away, and what he took is lost. */
const PAID_WITHIN = 7 * 24 * HOUR;

/** Litres that had left the tanks by then, and leave the stock only with their sale: a car that still waited to pay. */
function unpaidAt(context: Context, produtoId: string | undefined, at: number): number {
  // Looks back seven days from the measurement, not from now, so adjusting an older measurement
  // considers the fill-ups of its own time.
  const given = fillUps(context).list({
    match: { produtoId, situacao: ["SITUACAO_PENDENTE", "SITUACAO_EM_VENDA", "SITUACAO_VENDIDO"] },
    conditions: within("dataHora", at - PAID_WITHIN, at),
  });
  // Some stations read their pumps, and sell without them.
  if (!given.some(({ situacao }) => situacao === "SITUACAO_VENDIDO")) return 0;
  // Only stock movements recorded up to the measurement count. A sale booked later had not yet
  // reduced the stock at that moment, even if it has by now.
  const before = { fieldName: "createdAt", operator: "LTE", value: new Date(at).toISOString() } as const;
  const hasLeft = ({ pedidoId }: AbastecimentoJson) =>
    Boolean(pedidoId) &&
    context
      .records(MovimentoEstoqueSchema)
      .exists({ match: { origem: "VENDA", origemId: pedidoId, produtoId }, conditions: [before] });
  // With 40 L pending, 25 L sold after the measurement and 30 L sold before it, the result is 65.
  // A fill-up without an order counts as unpaid without a lookup.
  return given.reduce((sum, fillUp) => (hasLeft(fillUp) ? sum : sum + Number(fillUp.volume ?? 0)), 0);
}

/** Adjusts the stock of a fuel to the sum of its tanks at the time of the measurement. */
rule(MedicaoService.method.ajusta, async ({ id = "" }, context) => {
  // Checked before anything is read or written.
  context.demand("estoque.ajuste.cria");
  const ajusteId = context.transaction(() => {
    const medicao = measurements(context).get(id);
    // Already adjusted, so skip straight to finishing that adjustment instead of creating a second
    // one.
    if (medicao.ajusteId) return medicao.ajusteId;
    const at = Date.parse(medicao.dataHora!);
    const tanks = context.records(TanqueSchema).list({ match: { produtoId: medicao.produtoId } });
    // The chosen tank uses this very measurement; the others need one within an hour either side,
    // so 10:00 accepts 09:00 to 11:00. The result keeps the order of tanks, which the index lookup
    // below relies on.
    const levels = tanks.map(({ numero }) =>
      numero === medicao.tanqueNumero
        ? medicao
        : lastMeasurement(context, numero!, new Date(at + HOUR).toISOString(), new Date(at - HOUR).toISOString()),
    );
    // One unmeasured tank stops the adjustment, because a partial sum would book that tank's fuel
    // as missing.
    const missing = tanks.filter((_, index) => !levels[index]);
    if (missing.length) {
      throw invalid(
        `${missing.map(({ numero }) => `O tanque ${numero}`).join(", ")} também guarda ${medicao.produtoNome} e não foi medido na mesma hora. Meça todos os tanques e ajuste de novo.`,
      );
    }
    const { ajusteEstoque } = callRuleNow(
      AjusteEstoqueService.method.create,
      { ajusteEstoque: { motivo: `Medição dos tanques de ${medicao.produtoNome}` } },
      context,
    );
    // Unpaid litres are the starting value of the sum: tanks at 4000 and 2500 with 65 unpaid give
    // 6565. Without them, the later sale would take the same litres out of stock a second time.
    const quantidade = litres3(
      levels.reduce((sum, level) => sum + Number(level!.volume ?? 0), unpaidAt(context, medicao.produtoId, at)),
    );
    // The count carries the measurement's time, not the time of this call.
    callRuleNow(
      AjusteEstoqueService.method.addProduto,
      {
        ajusteId: ajusteEstoque!.id,
        produto: { id: medicao.id, produtoId: medicao.produtoId, quantidade, contadoEm: medicao.dataHora },
      },
      context,
    );
    // Marks the readings of all tanks used, so asking to adjust from any of them leads back to
    // this adjustment.
    for (const level of levels) measurements(context).update(level!.id!, { ...level!, ajusteId: ajusteEstoque!.id });
    return ajusteEstoque!.id!;
  });
  // A repeated call finds the same adjustment, and books it only if a stop prevented that.
  const { ajusteEstoque, avisos = [] } = await callRule(
    AjusteEstoqueService.method.finalizaAjuste,
    { ajusteId },
    context,
  );
  const volume = ajusteEstoque?.produtos?.[0]?.quantidade;
  return { medicao: measurements(context).get(id), ajusteId, ajusteNumero: ajusteEstoque?.numero, volume, avisos };
});
