import {
  AbastecimentoSchema,
  AbastecimentoService,
  type AbastecimentoJson,
} from "#schema/abastecimento/abastecimento_pb.js";
import { BicoSchema, type BicoJson } from "#schema/bico/bico_pb.js";
import { FrentistaSchema } from "#schema/frentista/frentista_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { TanqueSchema } from "#schema/tanque/tanque_pb.js";
import { formataNumero, unitPriceText } from "../../../src/core/format/numbers.ts";
import { fromCents, lineTotal, toCents } from "../../../src/core/money/money.ts";
import { litres3 } from "../../../src/modules/forecourt/shared/fuel.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { noteRest } from "../../core/once.ts";
import { inPortions } from "../../core/pieces.ts";
import { isObject, readMessage } from "../../core/protoJson.ts";
import { newId, followRecords } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changeOrder } from "../orders/shared/orders.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { agentContext, agentOf, tellBoards } from "./agent.ts";
import { sellIfPaid } from "./cardPaid.rules.ts";
import {
  changeFillUp,
  completed,
  demandFree,
  fillUps,
  followSale,
  release,
  releaseForgotten,
  within,
} from "./fillUps.ts";
import { leastFor, nozzlePrice, nozzles, SOME_CENTS } from "./shared/fuels.ts";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const MOST = 2000;
const TYPED = "Digitado";
/** Litres that go back into the tank when a nozzle is tested, with the drops that the standard measure spills. */
const MEASURE = 20.5;

/** Fuel that asks for no sale any more may have been paid in cash: no drawer misses it, nor does the fuel book. */
const tellUnsold = (
  context: Context,
  what: string,
  { numBico, volume, valorTotal }: AbastecimentoJson,
  isUsual = false,
) =>
  tellTakenBack(context, {
    what: `${what}, bico ${numBico}: ${formataNumero(volume, 3)} L`,
    amount: toCents(valorTotal),
    actionUrl: "/posto/abastecimentos",
    isUsual,
  });

// --- What the pumps report

const isAlike = (line: PedidoProdutoJson, { volume, valorTotal }: AbastecimentoJson) =>
  litres3(Number(line.quantidade) - Number(volume)) === 0 || toCents(line.valorTotal) === toCents(valorTotal);
/** Whether a sale typed by hand has about the amount of the fill-up; the last drops are often missing. */
const isNearly = (line: PedidoProdutoJson, { valorTotal }: AbastecimentoJson) =>
  Math.abs(toCents(line.valorTotal) - toCents(valorTotal)) <= SOME_CENTS;

/** Longest time for which fuel flows after its sale by hand was paid, also with a station's clock that is ahead. */
const STILL_FLOWS = 10 * MINUTE;

/** Links a fill-up to a sale made by hand before the pump's report arrived. */
function joinDirectSale(context: Context, fillUp: AbastecimentoJson): void {
  const at = Date.parse(fillUp.dataHora!);
  const { id, numBico } = fillUp;
  const nearby = { match: { numBico }, conditions: within("dataHora", at - 2 * HOUR, at) };
  // Fuel of other cars that no other sale has paid: it waits, or was deleted or marked as a test.
  const unsold = [
    ...fillUps(context).list(nearby),
    ...fillUps(context)
      .hidden(nearby)
      .map(({ data }) => data),
  ].filter((one) => one.id !== id && !one.pedidoId);
  /** Whether the fuel belongs to a car that came after the sale: later, or after the fuel that was sold. */
  const isNextCar = ({ dataHoraFechamento, updatedAt, createdAt }: PedidoJson, line: PedidoProdutoJson) => {
    const since = Date.parse(dataHoraFechamento || updatedAt || createdAt!);
    return (
      at > since + STILL_FLOWS ||
      unsold.some((one) => {
        const filled = Date.parse(one.dataHora!);
        return filled < at && (filled >= since || (Date.parse(one.createdAt!) <= since && isAlike(line, one)));
      })
    );
  };
  const near = context.records(PedidoSchema).list({
    match: { situacao: ["PENDENTE", "FECHADO"] },
    conditions: [
      ...within("createdAt", at - HOUR, at + HOUR),
      { fieldName: "produtos[*].postoNumBico", value: String(numBico) },
    ],
    orderBy: [{ fieldName: "createdAt" }],
  });
  for (const isSame of [isAlike, isNearly])
    for (const order of near) {
      const line = order.produtos?.find(
        (one) =>
          !isPumped(one) &&
          Number(one.postoNumBico) === numBico &&
          // The same litres of something cheaper would leave the rest with whoever typed them.
          one.produtoId === fillUp.produtoId &&
          isSame(one, fillUp) &&
          !isNextCar(order, one),
      );
      if (!line) continue;
      const readings = {
        postoAbastecimentoIds: [fillUp.id!],
        postoEncerranteInicial: fillUp.encerranteInicial,
        postoEncerranteFinal: fillUp.encerranteFinal,
      };
      changeOrder(
        context,
        order.id!,
        (stored) => ({
          ...stored,
          produtos: stored.produtos!.map((one) => (one.id === line.id ? { ...one, ...readings } : one)),
        }),
        { right: null },
      );
      // An open sale is looked at when it is paid.
      const asked = lineTotal(line.valorUnitarioOriginal, line.quantidade) + toCents(order.totalVisto?.contado);
      const missing = leastFor(context, fillUp) - asked;
      if (order.situacao === "FECHADO" && missing > SOME_CENTS)
        tellTakenBack(context, {
          what: `${documentLabel(order)}: menos do que a bomba ${fillUp.numBomba ?? ""} mostrou`,
          amount: missing,
          actionUrl: documentPath(order),
          isUsual: true,
          by: context.users.find(line.userId || order.userId || ""),
        });
      return;
    }
}

/** Finds a sale that has paid the fill-up already: one made by hand, or by the attendant's card machine. */
function findSale(context: Context, fillUp: AbastecimentoJson): void {
  joinDirectSale(context, fillUp);
  sellIfPaid(context, fillUp.id!);
}

/**
 * Whether the fill-up was reported before, as far as it was not corrected or deleted since. The number alone is not enough,
 * since another agent or a new counter starts at 1 again.
 */
function isKnown(context: Context, origemId: string, sent: AbastecimentoJson): boolean {
  const { numBico, volume, dataHora } = sent;
  const isTest = ({ tipo }: AbastecimentoJson) => tipo === "TIPO_AFERICAO";
  const match = { origemId };
  const ids = [...fillUps(context).list({ match }), ...fillUps(context).hidden({ match })].map(({ id }) => id!);
  return ids.some((id) =>
    fillUps(context)
      .versions(id)
      .map(({ data }) => data as AbastecimentoJson)
      .some(
        (known) =>
          known.numBico === numBico &&
          litres3(Number(known.volume) - Number(volume)) === 0 &&
          // What is said to cost something else, or to be a test, is no report of the same.
          (!toCents(sent.valorTotal) || Math.abs(toCents(known.valorTotal) - toCents(sent.valorTotal)) <= SOME_CENTS) &&
          isTest(known) === isTest(sent) &&
          // Allow for a corrected clock of the station.
          Math.abs(Date.parse(known.dataHora!) - Date.parse(dataHora!)) < HOUR,
      ),
  );
}

/** Whether the meter has shown these litres before: it is the same fuel once more, and no other sale's. */
const isShownTwice = (context: Context, { numBico, encerranteInicial, encerranteFinal }: AbastecimentoJson): boolean =>
  Number(encerranteFinal) > Number(encerranteInicial) &&
  fillUps(context).count({ match: { numBico, encerranteInicial, encerranteFinal } }) > 0;

/** Finds a fill-up typed by hand while the pump was offline, whose report arrives late. */
const typedBefore = (context: Context, sent: AbastecimentoJson): AbastecimentoJson | undefined => {
  const at = Date.parse(sent.dataHora!);
  const near = { match: { numBico: sent.numBico, marca: TYPED }, conditions: within("dataHora", at - HOUR, at + HOUR) };
  return fillUps(context)
    .list(near)
    .find(
      ({ volume, valorTotal, encerranteFinal, createdAt }) =>
        !Number(encerranteFinal) &&
        // A fill-up after it was typed is the next car's.
        at < Date.parse(createdAt!) + MINUTE &&
        (litres3(Number(volume) - Number(sent.volume)) === 0 ||
          Math.abs(toCents(valorTotal) - toCents(sent.valorTotal)) <= SOME_CENTS),
    );
};

function take(context: Context, sent: AbastecimentoJson, marca: string): void {
  const origemId = sent.origemId?.trim();
  if (!origemId) throw invalid("O abastecimento veio sem identificador.");
  if (!(Number(sent.numBico) > 0)) throw invalid("O abastecimento veio sem o número do bico.");
  if (!(Number(sent.volume) > 0)) throw invalid("O abastecimento veio sem litros.");
  if (!sent.dataHora || Date.parse(sent.dataHora) > Date.now() + HOUR)
    throw invalid("O abastecimento veio sem data, ou com uma data que ainda não chegou.");
  const isTest = sent.tipo === "TIPO_AFERICAO";
  const valorTotal =
    Number(sent.valorTotal) > 0 ? sent.valorTotal : fromCents(lineTotal(sent.precoUnitario, sent.volume));
  if (isKnown(context, origemId, { ...sent, valorTotal })) return;
  const {
    origemId: _,
    id: _id,
    pedidoId: _order,
    pedidoNumero: _number,
    reservaUserId: _user,
    reservaUserName: _name,
    reservaEm: _at,
    ...measured
  } = sent;
  const isAgain = isShownTwice(context, sent);
  const typed = marca === TYPED || isTest || isAgain ? undefined : typedBefore(context, { ...sent, valorTotal });
  if (typed) {
    const { volume, precoUnitario, encerranteInicial, encerranteFinal, dataHora } = measured;
    const measures = { volume, precoUnitario, valorTotal, encerranteInicial, encerranteFinal, dataHora };
    const valorVendido = typed.situacao === "SITUACAO_VENDIDO" ? typed.valorVendido || typed.valorTotal : 0;
    changeFillUp(context, typed, { ...measures, origemId, marca, valorVendido });
    return;
  }
  const made = fillUps(context).create(
    completed(context, {
      ...measured,
      origemId,
      marca,
      situacao: isTest ? "SITUACAO_AFERIDO" : "SITUACAO_PENDENTE",
      valorTotal,
    }),
  );
  tellBoards(context, "abastecimento", fillUps(context).get(made.id!));
  if (!isTest && !made.bloqueio && !isAgain) findSale(context, made);
}

rule(AbastecimentoService.method.recebe, async ({ marca = "", abastecimentos = [] }, caller) => {
  const context = agentContext(caller);
  const aceitos: string[] = [];
  const recusas: { origemId: string; motivo: string }[] = [];
  // Thousands may arrive after a night offline; repeating the call is safe, since known ones are skipped.
  noteRest("again");
  await inPortions(abastecimentos, (sent) => {
    const named = isObject(sent) ? (sent.origemId ?? sent.origem_id) : "";
    const origemId = typeof named === "string" || typeof named === "number" ? String(named) : "";
    try {
      const fillUp = readMessage(AbastecimentoSchema, sent, "abastecimento") as AbastecimentoJson;
      // Only people type.
      context.transaction(() => take(context, fillUp, marca === TYPED ? "" : marca));
      aceitos.push(origemId);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      recusas.push({ origemId, motivo: error.message });
    }
  });
  return { aceitos, recusas };
});

const pricesIn = (nozzle: BicoJson): number[] =>
  [nozzlePrice(nozzle), nozzle.precoAvista, nozzle.precoAprazo].flatMap((price) => Number(price) || []);

/** What a litre may cost there now, also where the pump has not got its new price yet. It knows no lower one that the nozzle never had. */
function pricesAt(context: Context, nozzle: BicoJson): number[] {
  const own = pricesIn(nozzle);
  const live = Number(agentOf(context)?.pista?.bicos?.find(({ numero }) => numero === nozzle.numero)?.preco ?? 0);
  const versions = context.records(BicoSchema).versions(nozzle.id!);
  const former = versions.map(({ data }) => pricesIn(data)).find((prices) => String(prices) !== String(own)) ?? [];
  return live >= Math.min(...own) || former.includes(live) ? [...own, live] : own;
}

/** Prepares a fill-up typed by hand. */
function typed(context: Context, abastecimento: AbastecimentoJson): AbastecimentoJson | undefined {
  const { numBico = 0, volume = 0 } = abastecimento;
  const nozzle = nozzles(context).find(({ numero }) => numero === numBico);
  if (!nozzle) throw invalid("Escolha um bico cadastrado.", "numBico");
  const origemId = `manual-${newId()}`;
  const precoUnitario = Number(abastecimento.precoUnitario) || nozzlePrice(nozzle);
  if (!pricesAt(context, nozzle).includes(precoUnitario) && !context.can("posto.abastecimento.corrige"))
    throw invalid(
      `O litro do bico ${numBico} custa ${unitPriceText(nozzlePrice(nozzle))}. Outro preço registra quem pode corrigir abastecimentos.`,
      "precoUnitario",
    );
  context.transaction(() =>
    take(
      context,
      {
        ...abastecimento,
        tipo: "TIPO_VENDA",
        origemId,
        numBico,
        volume,
        precoUnitario,
        dataHora: abastecimento.dataHora ?? new Date().toISOString(),
      },
      TYPED,
    ),
  );
  return fillUps(context).first({ match: { origemId } });
}

rule(AbastecimentoService.method.registra, ({ abastecimento = {} }, context) => ({
  abastecimento: typed(context, abastecimento),
}));
rule(AbastecimentoService.method.create, ({ abastecimento = {} }, context) => ({
  abastecimento: typed(context, abastecimento),
}));

/** Members of a fill-up that users may correct. */
const correctable = [
  "numBico",
  "numBomba",
  "numTanque",
  "volume",
  "precoUnitario",
  "valorTotal",
  "encerranteInicial",
  "encerranteFinal",
  "dataHora",
  "frentistaCodigo",
  "veiculoTag",
] as const satisfies (keyof AbastecimentoJson)[];

function demandWaiting(context: Context, id = ""): AbastecimentoJson {
  releaseForgotten(context);
  const fillUp = found(context, id);
  if (fillUp.situacao === "SITUACAO_AFERIDO")
    throw invalid("Este abastecimento foi registrado como aferição. Desfaça a aferição antes.");
  if (fillUp.situacao !== "SITUACAO_PENDENTE" || fillUp.pedidoId)
    throw invalid(
      "Só um abastecimento que espera pela venda pode ser corrigido ou excluído. Tire-o antes da venda em que ele está.",
    );
  return fillUp;
}

rule(AbastecimentoService.method.update, ({ id, abastecimento = {}, updateMask }, context) =>
  context.transaction(() => {
    const stored = demandWaiting(context, id || abastecimento.id);
    const sent = changed(AbastecimentoSchema, stored, abastecimento, updateMask);
    const next = { ...stored, ...Object.fromEntries(correctable.map((name) => [name, sent[name]])) };
    if (!(Number(next.volume) > 0)) throw invalid("Informe os litros.", "abastecimento.volume");
    const isOther = (["volume", "precoUnitario"] as const).some((name) => next[name] !== stored[name]);
    // Calculate the total as litres × price, unless it was typed.
    if (isOther && next.valorTotal === stored.valorTotal)
      next.valorTotal = fromCents(lineTotal(next.precoUnitario, next.volume));
    // Keep the fuel that the nozzle had then, unless the nozzle is changed.
    const corrected =
      next.numBico === stored.numBico ? next : completed(context, { ...next, numBomba: "", numTanque: "" });
    const kept = fillUps(context).update(stored.id!, corrected);
    const less = toCents(stored.valorTotal) - toCents(kept.valorTotal);
    tellUnsold(context, "Abastecimento corrigido", { ...stored, valorTotal: fromCents(less) });
    tellBoards(context, "abastecimento", kept);
    return { abastecimento: kept };
  }),
);

rule(AbastecimentoService.method.delete, ({ id, hard }, context) =>
  context.transaction(() => {
    const fillUp = demandWaiting(context, id);
    fillUps(context).delete(fillUp.id!, hard);
    tellUnsold(context, "Abastecimento excluído", fillUp, fillUp.marca === TYPED);
    // Tell the boards, which remove fill-ups that no longer wait.
    tellBoards(context, "abastecimento", {
      ...fillUp,
      situacao: "SITUACAO_AFERIDO",
      updatedAt: new Date().toISOString(),
    });
    return { id: fillUp.id };
  }),
);

/** Waiting fuel whose nozzle was registered for another one than its tank held then, and has been put right since. */
function misnamed(context: Context, nozzleId: string): AbastecimentoJson[] {
  const { numero, numTanque, produtoId = "" } = context.records(BicoSchema).get(nozzleId);
  const tanks = context.records(TanqueSchema);
  const tank = tanks.first({ match: { numero: Number(numTanque) || -1 } });
  if (tank?.produtoId !== produtoId) return [];
  const held = tanks.versions(tank.id!).toSorted((a, b) => b.version - a.version);
  /** Since when the tank holds this fuel. */
  const since = held.find(({ data }, place) => held[place + 1]?.data.produtoId !== data.produtoId)?.at ?? "";
  return fillUps(context)
    .list({ match: { numBico: numero, situacao: "SITUACAO_PENDENTE" } })
    .filter((one) => one.produtoId !== produtoId && Date.parse(one.dataHora!) >= Date.parse(since));
}

/** Completes earlier fill-ups of a nozzle that is registered now, or was put right. */
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== BicoSchema.typeName || !["CREATE", "UPDATE", "RESTORE"].includes(action)) return;
  const context = new Context(store, { orgId: org });
  const { numero } = context.records(BicoSchema).get(id);
  const blocked = fillUps(context).list({
    match: { numBico: numero, situacao: "SITUACAO_PENDENTE" },
    conditions: [{ fieldName: "bloqueio", operator: "NOT_NULL" }],
  });
  for (const fillUp of [...blocked, ...misnamed(context, id)])
    changeFillUp(context, fillUp, completed(context, fillUp));
});

// --- Into a sale

rule(AbastecimentoService.method.list, ({ filter = {}, ids = [] }, context) => {
  releaseForgotten(context);
  return {
    abastecimentoList: fillUps(context).list({
      ...filter,
      ids,
      orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "dataHora", direction: "DESC" }],
    }),
  };
});

rule(AbastecimentoService.method.pendentes, (_, context) => {
  releaseForgotten(context);
  // Query each state by itself and sort here: for both at once SQLite would not use the index.
  const found = (["SITUACAO_PENDENTE", "SITUACAO_EM_VENDA"] as const).flatMap((situacao) =>
    fillUps(context).list({ match: { situacao }, limit: MOST }),
  );
  return { abastecimentoList: found.toSorted((a, b) => Date.parse(b.dataHora!) - Date.parse(a.dataHora!)) };
});

const found = (context: Context, id = ""): AbastecimentoJson => {
  const fillUp = fillUps(context).find(id);
  if (!fillUp) throw notFound("Este abastecimento não existe mais.");
  return fillUp;
};

rule(AbastecimentoService.method.reserva, ({ id, frentistaId = "" }, context) =>
  context.transaction(() => {
    const fillUp = found(context, id);
    demandFree(context, fillUp);
    const attendant =
      frentistaId && !fillUp.frentistaId
        ? context.records(FrentistaSchema).first({ match: { pessoaId: frentistaId, inativo: false } })
        : undefined;
    if (frentistaId && !fillUp.frentistaId && !attendant)
      throw invalid("Este frentista não está no cadastro", "frentistaId");
    const { user } = context;
    return {
      abastecimento: changeFillUp(context, fillUp, {
        situacao: "SITUACAO_EM_VENDA",
        reservaUserId: user.id,
        reservaUserName: user.name,
        reservaEm: new Date().toISOString(),
        ...(attendant && { frentistaId: attendant.pessoaId, frentistaNome: attendant.pessoaNome }),
      }),
    };
  }),
);

/** Makes a fill-up wait for its sale again, after it was marked or deleted by mistake, unless it was sold by hand meanwhile. */
function waitAgain(context: Context, id = ""): AbastecimentoJson {
  const fillUp = changeFillUp(context, found(context, id), { situacao: "SITUACAO_PENDENTE", tipo: "TIPO_VENDA" });
  if (!fillUp.bloqueio) findSale(context, fillUp);
  return found(context, id);
}

beforeRestoring(AbastecimentoSchema, (context, { id }) => void waitAgain(context, id));

rule(AbastecimentoService.method.afericao, ({ id, desfaz }, context) =>
  context.transaction(() => {
    releaseForgotten(context);
    const fillUp = found(context, id);
    if (desfaz) return { abastecimento: fillUp.situacao === "SITUACAO_AFERIDO" ? waitAgain(context, id) : fillUp };
    if (fillUp.situacao === "SITUACAO_AFERIDO") return { abastecimento: fillUp };
    if (fillUp.situacao !== "SITUACAO_PENDENTE")
      throw invalid("Só um abastecimento pendente pode ser aferição. Cancele antes a venda em que ele está.");
    tellUnsold(context, "Aferição", fillUp, Number(fillUp.volume) <= MEASURE);
    return { abastecimento: changeFillUp(context, fillUp, { situacao: "SITUACAO_AFERIDO", tipo: "TIPO_AFERICAO" }) };
  }),
);

/** Takes quantity and price of a line from its fill-ups, not from the page. */
function fromPump(context: Context, line: PedidoProdutoJson): PedidoProdutoJson {
  const list = (line.postoAbastecimentoIds ?? []).map((id) => found(context, id));
  const [first] = list;
  if (
    list.some(
      ({ produtoId, precoUnitario, numBico }) =>
        produtoId !== line.produtoId || precoUnitario !== first!.precoUnitario || numBico !== first!.numBico,
    )
  ) {
    throw invalid("Cada item leva abastecimentos de um só bico, com o mesmo preço.", "postoAbastecimentoIds");
  }
  const quantidade = litres3(list.reduce((sum, { volume }) => sum + Number(volume), 0));
  const price = Number(first!.precoUnitario);
  const difference = list.reduce((sum, { valorTotal }) => sum + toCents(valorTotal), 0) - lineTotal(price, quantidade);
  const readings = (member: "encerranteInicial" | "encerranteFinal") => list.map((one) => Number(one[member] ?? 0));
  return {
    ...line,
    quantidade,
    valorUnitario: price,
    valorUnitarioOriginal: price,
    precoManual: false,
    diferencaValorVenda: 0,
    acrescimoValor: fromCents(Math.max(0, difference)),
    descontoValor: fromCents(Math.max(0, -difference)),
    postoFrentistaId: first!.frentistaId || line.postoFrentistaId,
    postoFrentistaNome: first!.frentistaId ? first!.frentistaNome : line.postoFrentistaNome,
    postoNumBico: String(first!.numBico),
    postoNumBomba: first!.numBomba,
    postoNumTanque: first!.numTanque,
    postoEncerranteInicial: Math.min(...readings("encerranteInicial")),
    postoEncerranteFinal: Math.max(...readings("encerranteFinal")),
  };
}

/** Releases the fill-ups of a deleted sale; a restored one takes them again when it is stored. */
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== PedidoSchema.typeName || (action !== "DELETE" && action !== "REMOVE")) return;
  const context = new Context(store, { orgId: org });
  for (const fillUp of fillUps(context).list({ match: { pedidoId: id } })) {
    if (fillUp.situacao === "SITUACAO_EM_VENDA") release(context, fillUp);
  }
});

joinSales("fillUps", {
  line: (context, line) => {
    if (isPumped(line)) return fromPump(context, line);
    const number = Number(line.postoNumBico);
    if (!number) return line;
    // For a sale by hand, the list price is that of the nozzle.
    const nozzle = nozzles(context).find(({ numero, produtoId }) => numero === number && produtoId === line.produtoId);
    return line.valorUnitario && nozzle && pricesAt(context, nozzle).includes(line.valorUnitario)
      ? { ...line, valorUnitarioOriginal: line.valorUnitario, precoManual: false, diferencaValorVenda: 0 }
      : line;
  },
  stored: followSale,
  /** A copied sale has no fill-ups. */
  copy: (_, order: PedidoJson) => ({
    ...order,
    produtos: order.produtos?.map((line) =>
      isPumped(line)
        ? {
            ...line,
            postoAbastecimentoIds: [],
            postoNumBico: "",
            postoNumBomba: "",
            postoNumTanque: "",
            postoEncerranteInicial: 0,
            postoEncerranteFinal: 0,
          }
        : line,
    ),
  }),
});
