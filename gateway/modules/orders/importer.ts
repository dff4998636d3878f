/** Imports sales documents from a file. Their numbers tell which ones exist already. */
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoPagamentoJson, PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import {
  PedidoSchema,
  type PedidoJson,
  type PedidoPessoaJson,
  type PedidoVendedorJson,
} from "#schema/pedido/pedido_pb.js";
import type { ImportRequestJson } from "#schema/pedido/tools_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ServicoSchema, type ServicoJson } from "#schema/servico/servico_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { CONTRACT, firstCycle, isHalted } from "../../../src/modules/contracts/shared/cycles.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { COMMISSION_RIGHT, DISCOUNT_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { isPumped } from "../../../src/modules/orders/shared/pumped.ts";
import { isCovered, isEffective, paidCents, settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { hasRole, joinTags, type PersonRole } from "../../../src/modules/people/shared/roles.ts";
import { withOwnProofs } from "../people/shared/contacts.ts";
import { isOnCredit } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { newId } from "../../core/records.ts";
import { sentNotes } from "./shared/cancel.ts";
import { broughtDebt, titleLabel, titles } from "../titles/shared/titles.ts";
import { mayBe } from "../ai/shared/words.ts";
import { demandRelease } from "./releases.ts";
import { demandFewParts, demandPriceRight, numbered, productLine, serviceLine } from "./shared/lines.ts";
import {
  changeOrder,
  demandLimits,
  demandOpen,
  money,
  orders,
  settled,
  storeOrder,
  withEvent,
} from "./shared/orders.ts";
import { salesSettings } from "./shared/settings.ts";
import { firstStage } from "./shared/stages.ts";

export type ImportOptions = Pick<
  ImportRequestJson,
  | "importPedido"
  | "updateIfExists"
  | "importCliente"
  | "importVendedor"
  | "importProduto"
  | "importServico"
  | "importFormasPagamento"
  | "importConta"
  | "baixaEstoque"
  | "lancaCaixa"
  | "overwriteExistingFields"
> & { tipo: string; fileName: string };

/** Books an imported payment, if the user wants that. */
type Post = (context: Context, order: PedidoJson, payment: PedidoPagamentoJson) => void;

const isMissing = (value: unknown) => value == null || value === "" || value === 0;

/** Fills empty members with values from the file; others are replaced only with `overwrite`. */
const filledUp = <T extends object>(held: T, brought: Partial<T>, overwrite = false): T => {
  const taken = Object.entries(brought).filter(
    ([name, value]) => !isMissing(value) && (overwrite || isMissing(held[name as keyof T])),
  );
  return taken.every(([name, value]) => held[name as keyof T] === value)
    ? held
    : { ...held, ...Object.fromEntries(taken) };
};

/** Whoever may be meant by a name. */
function calledSo(
  context: Context,
  name: string,
  { telefone, email }: PedidoPessoaJson,
  role: PersonRole,
): PersonJson[] {
  const narrowed = (people: PersonJson[], isIt: (person: PersonJson) => boolean) => {
    const found = people.length > 1 ? people.filter(isIt) : [];
    return found.length ? found : people;
  };
  const called = context.records(PersonSchema).list({ match: { name } });
  const active = narrowed(called, ({ status }) => status !== "PERSON_STATUS_INACTIVE");
  const namesakes = narrowed(active, (one) => hasRole(one, role));
  const isReached = ({ contacts = [] }: PersonJson) =>
    contacts.some((one) => (telefone && one.phone === telefone) || (email && one.email === email));
  return narrowed(namesakes, isReached);
}

function personFor(
  context: Context,
  party: PedidoPessoaJson,
  role: PersonRole,
  { create, overwrite }: { create?: boolean; overwrite?: boolean },
): PersonJson | undefined {
  const { id, nome = "", cpfCnpj = "", telefone, email } = party;
  const people = context.records(PersonSchema);
  const name = nome.trim();
  const byId = id ? people.find(id) : undefined;
  const [called, namesake] = byId || cpfCnpj || !name ? [] : calledSo(context, name, party, role);
  if (namesake) {
    // Files don't say more of a seller than his name, which the sale keeps.
    if (role === "salesman") return undefined;
    // Sales and debts would go to somebody else.
    throw invalid(`Há mais de uma pessoa com o nome "${name}": informe o CPF/CNPJ dela`);
  }
  const known = byId ?? (cpfCnpj ? people.first({ match: { cpfCnpj } }) : called);
  if (!known) {
    if (!create || !name) return undefined;
    context.demand("cadastros.pessoa.cria");
    return people.create({
      name,
      cpfCnpj,
      tags: joinTags([role], []),
      contacts: telefone || email ? [{ id: "1", phone: telefone, email }] : [],
    });
  }
  const [contact = {}, ...others] = known.contacts ?? [];
  const filled = filledUp(contact, { phone: telefone, email }, overwrite);
  const next = {
    ...known,
    ...(filled !== contact && { contacts: [{ ...withOwnProofs(filled, contact), id: filled.id || "1" }, ...others] }),
    ...(!hasRole(known, role) && { tags: [...joinTags([role], []), ...(known.tags ?? [])] }),
  };
  const isSame = filled === contact && hasRole(known, role);
  if (isSame || !create || !context.can("cadastros.pessoa.altera")) return known;
  return people.update(known.id!, next);
}

function customerFor(
  context: Context,
  pessoa: PedidoPessoaJson = {},
  options: ImportOptions,
): PedidoPessoaJson | undefined {
  if (!pessoa.nome && !pessoa.id && !pessoa.cpfCnpj) return undefined;
  const person = personFor(context, pessoa, "customer", {
    create: options.importCliente,
    overwrite: options.overwriteExistingFields,
  });
  if (!person) return { ...pessoa, id: "", avulso: true };
  // Keep the address of the file, to which the goods were sent.
  const { id: _1, ...own } = Object.fromEntries(Object.entries(pessoa).filter(([, value]) => !isMissing(value)));
  return { ...customerOf(person), ...own };
}

function sellerFor(
  context: Context,
  vendedor: PedidoVendedorJson = {},
  options: ImportOptions,
): PedidoVendedorJson | undefined {
  if (!vendedor.nome) return undefined;
  const person = personFor(context, vendedor, "salesman", { create: options.importVendedor });
  return person ? { id: person.id, nome: person.name } : { nome: vendedor.nome };
}

/** Whether imported prices count as those of the list: in past sales they do. */
const keepsPrices = (context: Context, { situacao }: PedidoJson): boolean =>
  situacao !== "PENDENTE" || context.can(DISCOUNT_RIGHT);

/** The line with the commission of the file only if its importer may say what others earn. */
const withOwnCommission = <L extends Line>(context: Context, line: L, stored?: L): L =>
  context.can(COMMISSION_RIGHT)
    ? line
    : {
        ...line,
        comissaoManual: stored?.comissaoManual,
        comissaoPercentual: stored?.comissaoPercentual,
        comissaoValor: stored?.comissaoValor,
      };

/** What is still to be sold got its discounts from the seller, whatever part of them the file ascribes to rules and coupons. */
const withOwnDiscount = <L extends Line>(context: Context, order: PedidoJson, line: L, stored?: L): L =>
  keepsPrices(context, order) ? line : { ...line, descontoRegras: stored?.descontoRegras };

/** The product of the register that a line of a file means. */
function knownProduct(context: Context, { produtoId, codigo, nome = "" }: PedidoProdutoJson): ProdutoJson | undefined {
  const products = context.records(ProdutoSchema);
  const coded = codigo ? products.first({ match: { codigoProduto: codigo } }) : undefined;
  return (
    (produtoId ? products.find(produtoId) : undefined) ??
    (coded && mayBe(nome, coded) ? coded : undefined) ??
    (nome ? products.first({ match: { nome } }) : undefined)
  );
}

function knownService(
  context: Context,
  { servicoId, codigo, servicoNome: nome = "" }: PedidoServicoJson,
): ServicoJson | undefined {
  const services = context.records(ServicoSchema);
  const coded = codigo ? services.first({ match: { codigo } }) : undefined;
  return (
    (servicoId ? services.find(servicoId) : undefined) ??
    (coded && mayBe(nome, coded) ? coded : undefined) ??
    (nome ? services.first({ match: { nome } }) : undefined)
  );
}

function productFor(
  context: Context,
  order: PedidoJson,
  line: PedidoProdutoJson,
  options: ImportOptions,
  stored?: PedidoProdutoJson,
): PedidoProdutoJson {
  const products = context.records(ProdutoSchema);
  const { codigo = "", nome = "" } = line;
  const price = { un: line.un, valorUnitario: line.valorUnitario };
  let product = knownProduct(context, line);
  if (!product && options.importProduto && nome) {
    context.demand("estoque.produto.cria");
    const isTaken = codigo && products.first({ match: { codigoProduto: codigo } });
    product = products.create({ nome, codigoProduto: isTaken ? "" : codigo, situacao: "ATIVO", ...price });
  } else if (
    product &&
    options.importProduto &&
    options.overwriteExistingFields &&
    context.can("estoque.produto.altera")
  ) {
    const next = filledUp(product, price, true);
    if (next !== product) product = products.update(product.id!, next);
  }
  if (!product && !stored && !keepsPrices(context, order) && !salesSettings(context).permiteProdutoAvulso)
    throw invalid(`"${nome || codigo}" não está no cadastro de produtos.`);
  const { variationProductId = "", serial, batch, composicao, stockDecreaseApplied = false } = stored ?? {};
  demandPriceRight(context, order, line, stored);
  const own = {
    ...withOwnDiscount(context, order, line, stored),
    produtoId: stored?.produtoId ?? product?.id ?? "",
    variationProductId,
    serial,
    batch,
    composicao: composicao ?? line.composicao,
    stockDecreaseApplied,
    // A file takes no fuel from the pump.
    postoAbastecimentoIds: stored?.postoAbastecimentoIds,
    // Past sales do not move stock, unless the user wants it. Pending ones do when they are sold, and lines that exist keep their setting.
    skipStockDecrease: stored ? stored.skipStockDecrease : order.situacao !== "PENDENTE" && !options.baixaEstoque,
    // Send no reminders about old purchases.
    recompraDias: line.recompraDias ?? stored?.recompraDias ?? 0,
  };
  // The imported price counts as the list price, so that the difference to today's is no discount.
  const settled = product
    ? { ...productLine(context, order, own, stored), skipStockDecrease: own.skipStockDecrease }
    : { ...own, pedidoId: order.id, custoUnitario: 0 };
  if (isPumped(settled)) return settled;
  return {
    ...withOwnCommission(context, settled, stored),
    valorUnitario: line.valorUnitario,
    // Whatever is still to be sold is judged by today's prices, unless its importer may let any price pass.
    valorUnitarioOriginal: keepsPrices(context, order) ? line.valorUnitario : settled.valorUnitarioOriginal,
    precoManual: true,
    diferencaValorVenda: 0,
  };
}

function serviceFor(
  context: Context,
  order: PedidoJson,
  line: PedidoServicoJson,
  options: ImportOptions,
  stored?: PedidoServicoJson,
): PedidoServicoJson {
  const { codigo = "", servicoNome: nome = "" } = line;
  let service = knownService(context, line);
  if (!service && options.importServico && nome) {
    context.demand("cadastros.servico.cria");
    const services = context.records(ServicoSchema);
    const isTaken = codigo && services.first({ match: { codigo } });
    const { un, valorUnitario } = line;
    service = services.create({ nome, codigo: isTaken ? "" : codigo, situacao: "ATIVO", un, valorUnitario });
  }
  const settled = serviceLine(
    context,
    order,
    {
      ...withOwnDiscount(context, order, line, stored),
      servicoId: service?.id ?? "",
      recompraDias: line.recompraDias ?? 0,
    },
    stored,
  );
  return {
    ...withOwnCommission(context, settled, stored),
    valorUnitario: line.valorUnitario,
    valorUnitarioOriginal: keepsPrices(context, order) ? line.valorUnitario : settled.valorUnitarioOriginal,
    precoManual: true,
  };
}

function methodFor(
  context: Context,
  { formaPagamentoId, formaPagamentoNome: nome = "", tipoPagamento = "" }: PedidoPagamentoJson,
  options: ImportOptions,
): PaymentMethodJson {
  const methods = context.records(PaymentMethodSchema);
  const known = (formaPagamentoId ? methods.find(formaPagamentoId) : undefined) ?? methods.first({ match: { nome } });
  if (known) return known;
  if (!options.importFormasPagamento || !nome) throw invalid(`A forma de pagamento "${nome}" não está no cadastro.`);
  context.demand("cadastros.formapagamento.cria");
  return methods.create({
    nome,
    tipoPagamento: tipoPagamento || "DINHEIRO",
    lancarContasReceber: isOnCredit(tipoPagamento),
  });
}

function paymentFor(
  context: Context,
  order: PedidoJson,
  payment: PedidoPagamentoJson,
  options: ImportOptions,
): PedidoPagamentoJson {
  const method = methodFor(context, payment, options);
  const createdAt = payment.createdAt ?? order.dataHoraFechamento ?? order.createdAt;
  const valor = payment.valorPago;
  return {
    ...payment,
    id: newId(),
    formaPagamentoId: method.id,
    formaPagamentoNome: method.nome,
    tipoPagamento: payment.tipoPagamento || method.tipoPagamento,
    caixaId: method.caixaId,
    caixaNome: method.caixaNome,
    cartaCreditoId: "",
    createdAt,
    numeroParcelas: payment.numeroParcelas || 1,
    parcelas: payment.parcelas?.length ? payment.parcelas : [{ numero: 1, valor, vencimento: createdAt }],
  };
}

/**
 * Ids by position, so that importing a file again finds the same lines. They include the document's id, because lines of several documents may be
 * merged.
 */
const lineId = ({ id }: PedidoJson, kind: "p" | "s", index: number): string => `${id}-${kind}-${index + 1}`;

type Line = PedidoProdutoJson | PedidoServicoJson;

const wordsOf = (line: Line): string[] =>
  ("servicoNome" in line
    ? [line.servicoId, line.codigo, line.servicoNome]
    : [(line as PedidoProdutoJson).produtoId, line.codigo, (line as PedidoProdutoJson).nome]
  ).map((word = "") => fold(word.trim()));

const isSameItem = (one: Line, other: Line): boolean => {
  const words = wordsOf(other);
  return wordsOf(one).some((word, index) => word && word === words[index]);
};

/**
 * The imported lines, each replacing its earlier version. Earlier imported lines that are no longer in the file are removed; lines entered here
 * stay.
 */
function linesFrom<L extends Line>(
  order: PedidoJson,
  kind: "p" | "s",
  known: readonly L[] = [],
  given: readonly L[] = [],
  make: (line: L, stored?: L) => L,
): L[] {
  const left = [...known];
  const take = (isIt: (line: L) => boolean): L | undefined => {
    const place = left.findIndex(isIt);
    return place < 0 ? undefined : left.splice(place, 1)[0];
  };
  const byId = given.map((line) => take(({ id }) => Boolean(id) && id === line.id));
  const stored = given.map((line, index) => byId[index] ?? take((one) => isSameItem(one, line)));
  const taken = new Set(stored.map((line) => line?.id));
  const fromFile = new RegExp(`^${order.id}-${kind}-\\d+$`);
  const kept = left.filter(({ id = "" }) => !fromFile.test(id));
  const made = given.map((line, index) => {
    const place = lineId(order, kind, index);
    const id = stored[index]?.id ?? (taken.has(place) ? newId() : place);
    return make({ ...line, id }, stored[index]);
  });
  return numbered([...made, ...kept]);
}

const withLines = (context: Context, order: PedidoJson, file: PedidoJson, options: ImportOptions): PedidoJson => ({
  ...order,
  produtos: linesFrom(order, "p", order.produtos, file.produtos, (line, stored) =>
    productFor(context, order, line, options, stored),
  ),
  servicos: linesFrom(order, "s", order.servicos, file.servicos, (line, stored) =>
    serviceFor(context, order, line, options, stored),
  ),
});

/** Whether a finished document is unchanged in the file, as in an exported list with a few changes; then it is no error. */
const isDoneAsInFile = (known: PedidoJson, file: PedidoJson): boolean =>
  known.situacao !== "PENDENTE" &&
  known.situacao === file.situacao &&
  toCents(settleOrder({ ...file, pagamentos: [] }).valorTotal) === toCents(known.valorTotal);

/**
 * Delivery date of a past sale. Without one it counts as delivered, unless the delivery is still to come; otherwise the board of open deliveries
 * would fill up.
 */
const deliveryOf = (
  { dataHoraEntrega, dataHoraFechamento, previsaoEntrega }: PedidoJson,
  createdAt: string,
): string | undefined =>
  dataHoraEntrega ?? (Date.parse(previsaoEntrega ?? "") > Date.now() ? undefined : (dataHoraFechamento ?? createdAt));

/** Continues an imported contract where it stands. An expired one waits for its renewal: the cycles since were charged elsewhere. */
function termsFrom({ contract = {} }: PedidoJson, createdAt: string): ContractJson {
  const {
    number,
    type = "CONTRACT_TYPE_PRE_PAID",
    recurrenceType = "MONTHLY",
    recurrenceIncrement,
    startDate,
    dueDate,
    recurrenceDueDate,
    courtesy,
    autoRenewDisabled,
    jurosMesPercentual,
    multaPercentual,
    status,
  } = contract;
  const terms = firstCycle({
    contract: {
      number,
      type,
      recurrenceType,
      recurrenceIncrement: recurrenceIncrement || 1,
      startDate: startDate ?? createdAt,
      dueDate,
      recurrenceDueDate,
      courtesy,
      autoRenewDisabled,
      jurosMesPercentual,
      multaPercentual,
    },
  });
  if (dayOf(terms.recurrenceDueDate!) <= dayOf(terms.startDate!))
    throw invalid("O próximo ciclo precisa começar depois do início do contrato.");
  return {
    ...terms,
    status: isHalted(contract)
      ? status
      : dayOf(terms.recurrenceDueDate!) <= today()
        ? "CONTRACT_STATUS_INACTIVE"
        : "CONTRACT_STATUS_ACTIVE",
  };
}

/** Members of the document itself that a file sets, for new and existing documents: of an open one no more than a page may write. */
function headerOf(context: Context, file: PedidoJson, options: ImportOptions, known?: PedidoJson): PedidoJson {
  const isOpen = known || (file.situacao ?? "PENDENTE") === "PENDENTE";
  const statusHistory = isOpen ? known?.delivery?.statusHistory : file.delivery?.statusHistory;
  const hasMachine = !isOpen || ["os", "orc"].includes(options.tipo);
  return {
    pessoa: customerFor(context, file.pessoa, options),
    vendedor: sellerFor(context, file.vendedor, options),
    obs: file.obs,
    tags: file.tags,
    validade: file.validade,
    previsaoEntrega: file.previsaoEntrega,
    dataHoraEntrega: file.dataHoraEntrega,
    descontoValor: file.descontoValor,
    acrescimoValor: file.acrescimoValor,
    valorFrete: file.valorFrete,
    ...(file.os && hasMachine && { os: { ...file.os, garantidorSenha: "" } }),
    ...(file.delivery && { delivery: { ...file.delivery, statusHistory } }),
  };
}

/** Whether a file's document only shares the number with an existing one: it has another customer or, without one, another day. */
function isAnother(known: PedidoJson, file: PedidoJson): boolean {
  const [one, other] = [known.pessoa ?? {}, file.pessoa ?? {}];
  if (one.id && one.id === other.id) return false;
  const [document, given] = [onlyCpfCnpj(one.cpfCnpj), onlyCpfCnpj(other.cpfCnpj)];
  if (document && given) return document !== given;
  if (one.nome && other.nome) return fold(one.nome.trim()) !== fold(other.nome.trim());
  return Boolean(known.createdAt && file.createdAt) && dayOf(known.createdAt!) !== dayOf(file.createdAt!);
}

/** The existing document updated by the file; members that the file lacks stay. */
function updateFrom(context: Context, known: PedidoJson, file: PedidoJson, header: PedidoJson, options: ImportOptions) {
  if (!options.updateIfExists) throw invalid(`${documentLabel(known)} já existe.`);
  const { situacao = "PENDENTE" } = file;
  const label = documentLabel(known);
  // What was paid or finished in the other system since would go on being owed here, though the file was taken.
  if (known.situacao === "PENDENTE" && situacao !== "PENDENTE")
    throw invalid(
      `${label} está ${situacao} no arquivo, e aqui continua em aberto: ${situacao === "CANCELADO" ? "cancele-o" : "finalize-o"} aqui, ou exclua-o e importe de novo.`,
    );
  const more = paidCents(file) - paidCents(known);
  if (known.situacao === "PENDENTE" && more > 0)
    throw invalid(`${label} já recebeu ${money(more)} a mais no arquivo: lance esse pagamento aqui primeiro.`);
  const given = Object.fromEntries(Object.entries(header).filter(([, value]) => value !== undefined));
  changeOrder(
    context,
    known.id!,
    (stored) => {
      demandOpen(stored);
      const [note] = sentNotes(stored);
      if (note) throw invalid(`${documentLabel(stored)} tem a ${note} emitida.`);
      const next = withLines(context, { ...stored, ...given }, file, options);
      // A file gives no more away than the form.
      demandRelease(context, settled(context, next), stored);
      return next;
    },
    { action: "UPDATE" },
  );
}

/** The new document without its lines and payments, as it stood in the program that it comes from. */
function recordFrom(context: Context, file: PedidoJson, header: PedidoJson, tipo: string): PedidoJson {
  const { numero, situacao = "PENDENTE" } = file;
  const { user } = context.caller;
  const now = new Date().toISOString();
  // Prices and reminders go by this moment: an open order is as old as its file says for whoever brings past sales, too.
  const isOld = situacao !== "PENDENTE" || context.can("vendas.pedido.importa");
  const written = (isOld && (file.createdAt ?? file.dataHoraFechamento)) || now;
  const createdAt = written < now ? written : now;
  const org = context.orgs.find(context.orgId);
  return {
    ...header,
    id: newId(),
    tipo,
    numero,
    situacao,
    createdAt,
    dataHoraRegistro: now,
    importado: true,
    acompanhamento: situacao === "PENDENTE" ? firstStage(context, tipo) : undefined,
    ...(situacao === "FECHADO" && {
      dataHoraFechamento: file.dataHoraFechamento ?? createdAt,
      dataHoraEntrega: deliveryOf(file, createdAt),
    }),
    ...(situacao === "CANCELADO" && {
      dataHoraCancelamento: file.dataHoraCancelamento ?? createdAt,
      cancelamentoMotivo: file.cancelamentoMotivo,
    }),
    userId: user?.id,
    userName: user?.name,
    orgId: context.orgId,
    orgNome: companyName(org),
    ...(tipo === CONTRACT && { contract: termsFrom(file, createdAt) }),
  };
}

function withPayments(context: Context, base: PedidoJson, file: PedidoJson, options: ImportOptions): PedidoJson {
  const paid = base.situacao === "CANCELADO" ? [] : (file.pagamentos ?? []).filter(isEffective);
  const pagamentos = paid.map((payment) => paymentFor(context, base, payment, options));
  const order = settleOrder({ ...withLines(context, base, file, options), pagamentos });
  if (order.situacao === "FECHADO" && !documentType(order.tipo).isOffer && !isCovered(order)) {
    throw invalid(
      `Está fechado, mas os pagamentos somam ${money(paidCents(order))} de ${money(toCents(order.valorTotal))}.`,
    );
  }
  return order;
}

/** As many as a call may bring. */
const MOST_LINES = 500;
const states = new Set(["PENDENTE", "FECHADO", "CANCELADO", "USADO EM MESCLAGEM"]);

/** What the register knows as a service is one, also where the file does not say so. */
function withServices(context: Context, file: PedidoJson): PedidoJson {
  const isService = (line: PedidoProdutoJson) =>
    !line.produtoId &&
    !knownProduct(context, line) &&
    Boolean(knownService(context, { codigo: line.codigo, servicoNome: line.nome }));
  const found = (file.produtos ?? []).filter(isService);
  if (!found.length) return file;
  const services = found.map(({ codigo, nome, un, quantidade, valorUnitario, descontoValor, acrescimoValor }) => ({
    ...{ codigo, servicoNome: nome, un, quantidade, valorUnitario, descontoValor, acrescimoValor },
  }));
  return {
    ...file,
    produtos: file.produtos!.filter((line) => !found.includes(line)),
    servicos: [...(file.servicos ?? []), ...services],
  };
}

/** Refuses a contract whose running cycle is owed already by a debt that was brought from the other system. */
function demandUnbilled(context: Context, { pessoa, contract, valorTotal }: PedidoJson): void {
  if (!pessoa?.id || !contract?.dueDate) return;
  const debt = titles(context)
    .list({
      match: { tipo: "rec", pessoaId: pessoa.id, situacao: ["PENDENTE", "QUITADO"] },
      conditions: [broughtDebt],
    })
    .find(
      ({ vencimento, valor }) =>
        dayOf(vencimento!) === dayOf(contract.dueDate!) && toCents(valor) === toCents(valorTotal),
    );
  if (debt)
    throw invalid(
      `O ciclo atual já é cobrado: ${titleLabel(debt)}. Deixe "Próximo ciclo" vazio e informe o vencimento seguinte.`,
    );
}

export function importOrder(
  context: Context,
  brought: PedidoJson,
  options: ImportOptions,
  post: Post,
): "created" | "updated" | "unchanged" {
  const sent = [...(brought.produtos ?? []), ...(brought.servicos ?? [])];
  if (sent.length > MOST_LINES) throw invalid(`Tem ${sent.length} itens. Um documento leva no máximo ${MOST_LINES}.`);
  const file = withServices(context, brought);
  const { tipo } = options;
  // In a state of its own making, an order would be paid without being sold.
  if (file.situacao && !states.has(file.situacao)) throw invalid(`Não existe a situação "${file.situacao}".`);
  demandFewParts(sent, 500);
  const match = { tipo, numero: file.numero };
  const known = options.importPedido ? orders(context).first({ match }) : undefined;
  if (known && isAnother(known, file))
    throw invalid(
      `${documentLabel(known)} é ${known.pessoa?.nome ? `de ${known.pessoa.nome}` : "outro documento"}. Renumere antes de importar.`,
    );
  if (known && options.updateIfExists && isDoneAsInFile(known, file)) return "unchanged";
  if (file.situacao === "USADO EM MESCLAGEM")
    throw invalid("Foi usado em uma mesclagem; o documento que resultou dela é que vale.");
  // What was sold and paid elsewhere passes neither till nor stock.
  if (options.importPedido && !known && (file.situacao === "FECHADO" || file.pagamentos?.some(isEffective)))
    context.demand("vendas.pedido.importa");
  const header = headerOf(context, file, options, known);
  if (!options.importPedido) {
    // Import only the customers and products of the documents, not the documents.
    withLines(context, { id: newId(), tipo, ...header }, file, options);
    return "updated";
  }
  if (known) {
    updateFrom(context, known, file, header, options);
    return "updated";
  }
  const order = withPayments(context, recordFrom(context, file, header, tipo), file, options);
  demandLimits(PedidoSchema, order);
  if (tipo === CONTRACT && order.situacao === "PENDENTE") demandUnbilled(context, order);
  // Do not repeat what follows a sale, such as cashback or automatic actions of stages; the till only if the user wants it.
  const stored = storeOrder(
    context,
    withEvent(context, order, "PEDIDO_EVENT_TYPE_CREATED", `Importado de ${options.fileName || "arquivo"}`),
    { ...order, produtos: [], servicos: [], contract: undefined, revisao: 0 },
    "CREATE",
  );
  for (const payment of stored.pagamentos ?? []) post(context, stored, payment);
  return "created";
}
