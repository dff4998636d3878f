/** Imports card sales of acquirers: from files, and by a webhook with a secret address. */
import { randomBytes } from "node:crypto";
import { VendaCartaoSchema, VendaCartaoService, type VendaCartaoJson } from "#schema/vendacartao/venda_cartao_pb.js";
import { toTimestamp } from "../../../src/core/format/dates.ts";
import { readDate } from "../../../src/core/format/typedDate.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import {
  cardSaleColumns,
  cardTypeOf,
  isCancelledText,
  type CardSaleLine,
} from "../../../src/modules/cash/shared/cardSales.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { readTable, takeManyLines } from "../../core/imports.ts";
import { inPortions } from "../../core/pieces.ts";
import { publicAddress } from "../../core/pages.ts";
import { isObject, readMessage, type JsonObject } from "../../core/protoJson.ts";
import { path, rule } from "../../core/rules.ts";
import { seal, unseal } from "../../core/vault.ts";
import { digest } from "../../core/digest.ts";
import { knownAcquirers, matchDay, sellersByMachine, takeSale, type Acquirer, type Taken } from "./cardSales.ts";

const { method } = VendaCartaoService;

/** The time of a card sale, whose hour may be in a column of its own. */
function momentOf({ dataHora, hora }: CardSaleLine): string | undefined {
  // Without a separate hour the date column stands as it is. With one, the day of dataHora and the
  // hour are joined as text and read again; if that gives no timestamp, dataHora is kept.
  if (!dataHora || !hora) return dataHora;
  return toTimestamp(readDate(`${dayText(dayOf(dataHora))} ${hora}`, true)) ?? dataHora;
}

rule(method.importa, async ({ arquivo = "", adquirenteNome, adquirenteCnpj }, context) => {
  const lines = readTable(arquivo, cardSaleColumns, "arquivo");
  // Built once for the whole file, so the acquirers and sellers are not looked up per line, and
  // every takeSale call shares the same seen map. The webhook passes no such map.
  const taking = {
    origem: "ORIGEM_ARQUIVO",
    known: knownAcquirers(context),
    sellers: sellersByMachine(context),
    seen: new Map<string, number>(),
  } as const;
  const counts: Record<Taken, number> = { created: 0, repeated: 0, cancelled: 0, settled: 0 };
  const days = new Set<string>();
  const warnings: string[] = [];
  const { refused } = await takeManyLines(context, lines, (line, problems, number) => {
    const { hora: _1, previsao, situacao, ...sale } = line;
    const dataHora = momentOf(line);
    // Lines that already have problems stop here, before anything is stored. The date check below
    // compares days, so a later hour of today is still accepted.
    if (problems.length) return undefined;
    if (dataHora && dayOf(dataHora) > today()) return void problems.push("A data da venda está no futuro");
    // A single forecast date can describe only one receipt, so it is used for sales of one
    // instalment or with no number given. A sale of 100.00 without a net value then expects 100.00
    // on that date; a sale in 3 instalments gets an empty list.
    const recebimentos =
      previsao && (sale.parcelas ?? 1) <= 1
        ? [
            {
              parcela: 1,
              valorBruto: sale.valorBruto,
              valorLiquido: sale.valorLiquido || sale.valorBruto,
              dataPrevista: previsao,
            },
          ]
        : [];
    // The acquirer named on the line wins over the one chosen for the file. An empty text also
    // falls back, since || is used.
    const whole = {
      ...sale,
      dataHora,
      adquirenteNome: sale.adquirenteNome || adquirenteNome,
      adquirenteCnpj: sale.adquirenteCnpj || adquirenteCnpj,
      recebimentos: previsao ? recebimentos : [],
    };
    const taken = takeSale(context, whole, isCancelledText(situacao), taking);
    counts[taken]++;
    days.add(dayOf(dataHora!));
    // The sale was cancelled at the acquirer but its money has already been moved by a settlement.
    // The user is told to undo that settlement; the line itself counts as unchanged, and as
    // cancelled in the answer.
    if (taken === "settled")
      warnings.push(
        `Linha ${number}: a venda foi cancelada na adquirente, mas já está acertada com o caixa. Desfaça o acerto.`,
      );
    return taken === "created" ? "created" : "unchanged";
  });
  // Matching waits until all lines are taken and runs once per day, however many sales the day
  // has. Days with only repeated sales are matched too.
  await inPortions(days, (day) => matchDay(context, day));
  return {
    importadas: counts.created,
    repetidas: counts.repeated,
    canceladas: counts.cancelled + counts.settled,
    ignoradas: refused.length,
    avisos: [...refused.map(({ line, message }) => `Linha ${line}: ${message}`), ...warnings],
  };
});

const HOOKS = "gateway.CardHook";
interface Hook extends JsonObject {
  nome: string;
  cnpj: string;
  /** The secret part of the address, encrypted, since users who may import need to read it again. */
  secret: string;
}

/**
 * Reading the list also writes: an acquirer without a hook gets one here, so each has an address
 * from the first view on. With no known acquirer, a single general entry named "Adquirente" is
 * offered. Hooks are matched by cnpj if the acquirer has one, else by name.
 */
function webhooksOf(context: Context) {
  const { store, orgId } = context;
  const hooks = store.list(HOOKS, orgId).map(({ data }) => data as Hook);
  const known = knownAcquirers(context);
  const webhooks = (known.length ? known : [{ nome: "Adquirente", cnpj: "" }]).map((acquirer) => {
    const hook = hooks.find(({ nome, cnpj }) => (acquirer.cnpj ? cnpj === acquirer.cnpj : nome === acquirer.nome));
    const secret = hook ? unseal(store, "card hook", hook.secret) : newHook(context, acquirer);
    return {
      adquirenteNome: acquirer.nome,
      url: publicAddress(`/api/public/vendas-cartao/${orgId}/${secret}`),
      instrucao:
        "No portal da adquirente, cadastre este endereço para receber as notificações de venda, com o método POST e conteúdo JSON: nsu, dataHora, tipoPagamento, valorBruto, valorTaxa, parcelas, bandeira, codigoAutorizacao, terminal e situacao. Quem conhece o endereço pode enviar vendas: guarde-o como uma senha.",
    };
  });
  return { webhooks };
}

rule(method.webhooks, (_request, context) => webhooksOf(context));

/** Replaces the secret address, since former employees may know the old one. */
rule(method.renovaWebhook, ({ url = "" }, context) =>
  context.transaction(() => {
    const { store, orgId } = context;
    // Hooks are stored under the digest of their secret, so the last segment of the address is
    // enough to find the record. An address that matches none changes nothing, and the current
    // list is returned.
    const id = digest(url.split("/").at(-1)!);
    const hook = store.get(HOOKS, orgId, id)?.data as Hook | undefined;
    if (hook) {
      // With the old record gone, the old address finds no hook and is answered as not found. The
      // new hook takes over the name and cnpj of the old one.
      store.remove(HOOKS, orgId, id);
      newHook(context, hook);
    }
    return webhooksOf(context);
  }),
);

function newHook({ store, orgId }: Context, { nome, cnpj }: Acquirer): string {
  // 24 random bytes become 32 base64url characters, which need no escaping in an address. The
  // record holds the secret in two forms: the digest as id for looking up a call, and the sealed
  // text so that webhooksOf can show the address again.
  const secret = randomBytes(24).toString("base64url");
  store.put(HOOKS, orgId, { id: digest(secret), data: { nome, cnpj, secret: seal(store, "card hook", secret) } });
  return secret;
}

const MOST_SALES = 1000;

path(
  "POST",
  "/public/vendas-cartao/{empresa}/{segredo}",
  ({ empresa, segredo, vendas, ...body }, { store }) => {
    // The hook is looked up within the company named in the path, so a secret works only together
    // with its own company. The context is made after this check and has no user.
    const hook = store.get(HOOKS, String(empresa), digest(String(segredo)))?.data as Hook | undefined;
    if (!hook) throw notFound("Este endereço não existe.");
    const context = new Context(store, { orgId: String(empresa) });
    // A body without a vendas list is taken as one sale. Cutting at one more than the limit is
    // enough to detect a longer list: 5000 entries become 1001 and are refused, not shortened.
    const sent = (Array.isArray(vendas) ? vendas : [body]).slice(0, MOST_SALES + 1);
    if (sent.length > MOST_SALES) throw invalid(`Envie até ${MOST_SALES} vendas por vez.`, "vendas");
    const taking = {
      origem: "ORIGEM_WEBHOOK",
      known: knownAcquirers(context),
      sellers: sellersByMachine(context),
    } as const;
    const counts: Record<Taken, number> = { created: 0, repeated: 0, cancelled: 0, settled: 0 };
    // All entries share one transaction, and one entry that is not an object fails the whole
    // request.
    return context.transaction(() => {
      const days = new Set<string>();
      for (const entry of sent) {
        if (!isObject(entry)) throw invalid("Cada venda é um objeto.", "vendas");
        // These two arrive in the acquirer's own wording, so they are taken out before the message
        // is read and translated by cardTypeOf and isCancelledText. Name and cnpj come from the
        // hook, not from the sender.
        const { situacao, tipoPagamento, ...facts } = entry;
        const sale = {
          ...(readMessage(VendaCartaoSchema, writable(facts)) as VendaCartaoJson),
          tipoPagamento: cardTypeOf(String(tipoPagamento ?? "")),
          adquirenteNome: hook.nome,
          adquirenteCnpj: hook.cnpj,
        };
        counts[takeSale(context, sale, isCancelledText(String(situacao ?? "")), taking)]++;
        days.add(dayOf(sale.dataHora!));
      }
      for (const day of days) matchDay(context, day);
      return { recebidas: counts.created, repetidas: counts.repeated, canceladas: counts.cancelled + counts.settled };
    });
  },
  // Allow a larger body for the sales of a whole day.
  { public: true, largestBody: 2048 },
);

/**
 * The only fields a sender can set directly. Others, such as acertoId or movimentoCaixaId, are
 * dropped before the message is read, so a call cannot set the links that a settlement keeps on a
 * sale. A new field of the message must be added here before the webhook accepts it.
 */
const told = [
  "origemId",
  "estabelecimento",
  "dataHora",
  "bandeira",
  "produto",
  "parcelas",
  "valorBruto",
  "valorTaxa",
  "valorLiquido",
  "recebimentos",
  "nsu",
  "codigoAutorizacao",
  "cartao",
  "terminal",
  "transacaoId",
];
const writable = (facts: JsonObject): JsonObject =>
  Object.fromEntries(Object.entries(facts).filter(([name]) => told.includes(name)));
