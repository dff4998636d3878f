// How quick the gateway is with the records of a large shop: 200,000 orders, 100,000 titles, 30,000 products, and the
// 200,000 fill-ups of a station's half year.
import { spawn, type ChildProcess } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { DescMessage } from "@bufbuild/protobuf";
import { AbastecimentoSchema, type AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { AjusteEstoqueSchema, LinhaSchema } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { Context } from "../../gateway/core/context.ts";
import { startGateway } from "../../gateway/gateway.ts";
import { readMessage } from "../../gateway/core/protoJson.ts";
import { newId } from "../../gateway/core/records.ts";
import { Store } from "../../gateway/core/store.ts";
import { password, user } from "../../gateway/testData.ts";
import { CASES, putCases, supportLines } from "./support.ts";

/**
 * Numbers above this follow on: the order with 500 items is 200,001, and the customer's own run
 * from 200,002 to 202,001. The search by a typed number starts at 104,242 and expects exactly one
 * hit, so there must be at least 104,251 orders.
 */
const ORDERS = 200_000;
const PRODUCTS = 30_000;
const TITLES = 100_000;
const RULES = 30;
const FILL_UPS = 200_000;
const NOZZLES = 24;
const CONTRACTS = 5000;
/** Of them go on, and are charged, on one day. */
const DUE = Math.ceil(CONTRACTS / 30);
/** Lines of a count. */
const COUNTED = 15_000;
/** Orders of one customer, who looks at them in the portal. */
const OWN = 2000;
/**
 * Has to be in the sample data already: `prepare` looks the customer up by name, and the portal is
 * entered with this e-mail.
 */
const CUSTOMER = { name: "Rita Campos", email: "rita.campos@cliente.example" };
/** Holders of a benefit agreement. */
const HOLDERS = 5000;
/** Orders of one note. */
const BILLED = 300;
/** A firm's orders of a month, which one payment pays. */
const PAID = 100;
/** Number of the order with 500 items. */
const LARGE = ORDERS + 1;
const ORG = "serra-azul";
/**
 * Fixed, because the gateway runs as a process of its own and is told the port from here; it has
 * to be free.
 */
const PORT = 3987;

const root = fileURLToPath(new URL("../..", import.meta.url));
/**
 * Loaded at run time from a plain script and given its type by hand, so the compiler won't notice
 * when these names change there.
 */
const { gatewayEnvironment, gatewayOptions } = (await import(
  new URL("../../scripts/project.js", import.meta.url).href
)) as {
  gatewayEnvironment: Record<string, string>;
  gatewayOptions: string[];
};
const folder = mkdtempSync(join(tmpdir(), "orbiva-store-"));
const author = { id: "", name: "Sistema" };
const digits = (number: number) => String(number).padStart(6, "0");
const names = ["Ana Souza", "José da Conceição", "Padaria São João", "Mercado Bom Preço", "Oficina Irmãos Lima"];

/**
 * Three minutes apart, so 480 numbers make one day, and a higher number is always the later one.
 */
const placed = (number: number) => new Date(Date.UTC(2024, 0, 1) + number * 180_000).toISOString();

/**
 * Neighbouring orders take product names 31 apart: order 1 has 000031 to 000038, order 2 has
 * 000062 to 000069. Spread like this, a name stands in about 53 of the 200,000 orders, just over
 * the 50 that the search by item name expects.
 */
const lines = (number: number, count: number) =>
  Array.from({ length: count }, (_, line) => ({
    id: newId(),
    produtoId: newId(),
    nome: `Produto ${digits((number * 31 + line) % PRODUCTS)}`,
    un: "UN",
    quantidade: 1,
    valorUnitario: 1.99,
    valorTotal: 1.99,
    numeroItem: line + 1,
  }));

/** An order of about 2 KB. */
const order = (number: number, items = 8): PedidoJson => ({
  tipo: "ped",
  numero: number,
  situacao: number % 20 ? "FECHADO" : "PENDENTE",
  pessoa: { id: digits(number % 900), nome: names[number % 5] },
  createdAt: placed(number),
  valorTotal: items * 1.99,
  produtos: lines(number, items),
});

/**
 * 7919 shares no factor with 30,000, so each name comes exactly once but not in the order of the
 * codes: person 1 is Pessoa 007919, person 4 is Pessoa 001676.
 */
const person = (number: number): PersonJson => ({
  name: `Pessoa ${digits((number * 7919) % PRODUCTS)}`,
  codigo: digits(number),
  obs: "Prefere receber pela manhã. ".repeat(15),
  tags: [{ value: "supplier" }],
});

const product = (number: number): ProdutoJson => ({
  nome: `Produto ${digits(number)}`,
  codigoProduto: digits(number),
  un: "UN",
  situacao: "ATIVO",
  valorUnitario: 1.99,
  precoCusto: 1.1,
  quantidadeEstoqueTotal: 7,
});

/** Typed by hand, as most are: no document stands behind it. */
const title = (number: number): ContasJson => ({
  tipo: number % 3 ? "rec" : "pag",
  situacao: number % 10 ? "QUITADO" : "PENDENTE",
  numero: number,
  descricao: "Mensalidade",
  pessoaNome: names[number % 5],
  valor: 90,
  vencimento: placed(number),
});

/** One each minute, until midnight of a day; the last forty still wait to be paid. */
const filled = (number: number) => new Date(Date.UTC(2026, 5, 1) - (FILL_UPS - number) * 60_000).toISOString();
/**
 * The meter of a nozzle goes on without a gap: fill-up 1 takes nozzle 2 from 0 to 30, fill-up 25
 * the same nozzle from 30 to 60. The last forty, from 199,961 on, are open and have no order.
 */
const fillUp = (number: number): AbastecimentoJson => {
  const start = Math.floor(number / NOZZLES) * 30;
  const isOpen = number > FILL_UPS - 40;
  return {
    origemId: digits(number),
    numBico: (number % NOZZLES) + 1,
    produtoNome: "Diesel S10",
    dataHora: filled(number),
    createdAt: filled(number),
    updatedAt: filled(number),
    volume: 30,
    precoUnitario: 6,
    valorTotal: 180,
    encerranteInicial: start,
    encerranteFinal: start + 30,
    situacao: isOpen ? "SITUACAO_PENDENTE" : "SITUACAO_VENDIDO",
    ...(!isOpen && { pedidoId: newId(), pedidoNumero: number }),
  };
};

/** The latest cycle of a contract; those that are due have their money open. */
const contract = (number: number): PedidoJson => {
  // Made here and not by `put`, because `firstId` in the contract has to be the id under which the
  // order itself is stored.
  const id = newId();
  // Counted from the moment of the run, so the contracts fall due today whenever that is.
  const day = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString();
  // Contracts 1 to 167 are due, as 5,000 / 30 rounds up to 167: they are pending and owe 310. The
  // others are closed, owe nothing and carry a `recurrenceDueDate` 25 days ahead instead of 14.
  const isDue = number <= DUE;
  return {
    id,
    tipo: "TIPO_CONTRACT",
    numero: number,
    situacao: isDue ? "PENDENTE" : "FECHADO",
    pessoa: { id: digits(number % 900), nome: names[number % 5], email: `cliente${number}@correio.example` },
    createdAt: placed(number),
    valorTotal: 310,
    divida: isDue ? 310 : 0,
    servicos: [
      { id: newId(), servicoId: newId(), servicoNome: "Assinatura", quantidade: 1, valorUnitario: 310, total: 310 },
    ],
    contract: {
      number: `A-${number}`,
      firstId: id,
      type: "CONTRACT_TYPE_PRE_PAID",
      recurrenceType: "MONTHLY",
      recurrenceIncrement: 1,
      status: "CONTRACT_STATUS_ACTIVE",
      startDate: day(-400),
      previousDueDate: day(-15),
      dueDate: day(0),
      recurrenceDueDate: day(isDue ? 14 : 25),
      fullPeriodTotal: 310,
    },
  };
};

/**
 * Fills the folder in two steps. A gateway is started and closed once, which sets up the company
 * and its sample records; then the bulk is written straight into the store, without a request for
 * each record.
 */
async function prepare(): Promise<void> {
  const gateway = await startGateway({ port: 0, dataFolder: folder, email: user, password });
  await gateway.close();
  const store = new Store(folder);
  const customer = new Context(store, { orgId: ORG }).records(PersonSchema).first({ main: CUSTOMER.name })!;
  // More than half a million records go in as a single transaction; a commit for each would take
  // far longer.
  store.transaction(() => {
    // The id is put last into the data, so it wins over an id in the record and always equals the
    // key. Who passes none gets a new one; fixed ones such as `large`, `coffee` and `count` are
    // named again in the calls below.
    const put = (schema: DescMessage, record: object, id = newId()) => {
      store.put(
        schema.typeName,
        ORG,
        { id, data: { ...readMessage(schema, record), id } },
        { action: "CREATE", author },
      );
    };
    for (let number = 1; number <= ORDERS; number++) put(PedidoSchema, order(number));
    // The offset of one skips the number of the large order. `pessoa` comes after the spread, so
    // it replaces the person that `order` filled in.
    for (let number = 1; number <= OWN; number++)
      put(PedidoSchema, { ...order(ORDERS + 1 + number), pessoa: { id: customer.id, nome: customer.name } });
    for (let number = 1; number <= HOLDERS; number++)
      put(PartnershipContactSchema, {
        partnershipId: "clinic",
        personId: digits(number),
        personName: `Titular ${digits(number)}`,
      });
    for (let number = 1; number <= CONTRACTS; number++) {
      const made = contract(number);
      put(PedidoSchema, made, made.id);
    }
    put(PedidoSchema, { ...order(LARGE, 500), situacao: "PENDENTE" }, "large");
    put(ProdutoSchema, { nome: "Café", un: "UN", valorUnitario: 1.99, situacao: "ATIVO" }, "coffee");
    for (let number = 1; number <= PRODUCTS; number++) put(PersonSchema, person(number));
    for (let number = 1; number <= PRODUCTS; number++) put(ProdutoSchema, product(number));
    for (let number = 1; number <= TITLES; number++) put(ContasSchema, title(number));
    for (let number = 1; number <= FILL_UPS; number++) put(AbastecimentoSchema, fillUp(number));
    // The total of the count equals the number of lines written below, and header, lines and later
    // scans all carry `revisao` 1.
    put(AjusteEstoqueSchema, { numero: 1, totalProdutos: COUNTED, revisao: 1 }, "count");
    for (let number = 1; number <= COUNTED; number++) {
      const line = {
        id: digits(number),
        produtoId: digits(number),
        produtoNome: `Produto ${digits(number)}`,
        un: "UN",
        saldo: 7,
      };
      put(
        LinhaSchema,
        { ajusteId: "count", chave: `count/${line.produtoId}//`, revisao: 1, produto: line },
        `count/${line.id}`,
      );
    }
    putCases(put);
  });
  // Closed before the gateway's process opens the same folder.
  store.close();
}

/** As `npm start` does. */
function start(): Promise<{ gateway: ChildProcess; ready: number }> {
  // Taken before the process is spawned, so that the time until ready includes the start of Node
  // itself.
  const started = performance.now();
  // Later entries win: a variable of the caller's environment replaces the project's own, and
  // neither can change the port or the folder. Errors go straight to this terminal.
  const gateway = spawn(process.execPath, [...gatewayOptions, "gateway/main.ts"], {
    cwd: root,
    env: { ...gatewayEnvironment, ...process.env, PORT: String(PORT), ORBIVA_DATA: folder },
    stdio: ["ignore", "pipe", "inherit"],
  });
  return new Promise((resolve, reject) => {
    // The first output that contains "ready" settles the promise; later ones change nothing. The
    // listener stays on, which also keeps the pipe from filling up and holding the gateway back.
    gateway.stdout!.on(
      "data",
      (text) => String(text).includes("ready") && resolve({ gateway, ready: performance.now() - started }),
    );
    gateway.on("exit", () => reject(new Error("The gateway stopped.")));
  });
}

/**
 * The exit listener of `start` goes first, since this exit is wanted. Waiting for the end matters
 * twice: the next start needs the same port, and the folder is deleted after the last one.
 */
function stop(gateway: ChildProcess): Promise<unknown> {
  gateway.removeAllListeners("exit");
  gateway.kill();
  return new Promise((resolve) => gateway.on("exit", resolve));
}

/**
 * Filled in place after the login. `send` takes this very object as its default, so later calls
 * carry the token without being told.
 */
const headers: Record<string, string> = { "content-type": "application/json" };

/**
 * Throws at an answer that isn't a success, so no failed call passes as a quick one. A GET goes
 * without its `body`, which `fetch` would refuse.
 */
async function send(verb: string, path: string, body: object, as = headers): Promise<Response> {
  const answer = await fetch(`http://localhost:${PORT}/api${path}`, {
    method: verb,
    headers: as,
    body: verb === "GET" ? undefined : JSON.stringify(body),
  });
  if (!answer.ok) throw new Error(`${path}: ${await answer.text()}`);
  return answer;
}

const call = async <T>(verb: string, path: string, body: object) => (await (await send(verb, path, body)).json()) as T;
/** Reading the answer would keep this process from measuring. */
const callLong = async (path: string, body: object) => void (await (await send("POST", path, body)).arrayBuffer());

/** The first call, as somebody waits for it, and the median of further ones. */
async function time(work: (round: number) => Promise<unknown>): Promise<string[]> {
  // `work` gets the rounds 0 to 9, so it can ask for something new each time. Round 0 is reported
  // alone; of the nine others, sorted, index 4 is the middle one.
  const times: number[] = [];
  for (let round = 0; round < 10; round++) {
    const started = performance.now();
    await work(round);
    times.push(performance.now() - started);
  }
  const [first, ...others] = times;
  return [`${first!.toFixed(0)} ms`, `${others.sort((a, b) => a - b)[4]!.toFixed(0)} ms`];
}

/** How long work takes beside a long call: first, and at most until that ends. */
async function besides(long: () => Promise<unknown>, work: () => Promise<unknown>): Promise<string[]> {
  let isOver = false;
  // `finally` runs after a failure too, so the loop below ends in that case as well. `isOver`
  // can't change before the loop first waits, so there is at least one time in the list.
  const other = long().finally(() => (isOver = true));
  // Its fault is thrown below, once the calls beside it are answered.
  other.catch(() => undefined);
  const times: number[] = [];
  while (!isOver) {
    const started = performance.now();
    await work();
    times.push(performance.now() - started);
  }
  // Throws here when the long call failed, so its figures are not reported.
  await other;
  return [`${times[0]!.toFixed(0)} ms`, `${Math.max(...times).toFixed(0)} ms`];
}

/** The longest wait beside a long call: beside the first one after a start, whose code isn't compiled yet, and beside a later one. */
async function besidesEach(long: (round: number) => Promise<unknown>, work: () => Promise<unknown>): Promise<string[]> {
  const longest: string[] = [];
  // Only the maximum of each round is kept, and of the four only rounds 0 and 3 are returned. A
  // caller that uses up records needs four portions of them, as `billed` and `owed` have.
  for (let round = 0; round < 4; round++) longest.push((await besides(() => long(round), work))[1]!);
  return [longest[0]!, longest.at(-1)!];
}

/** Resident memory, where the system tells it. */
function memoryOf(pid: number): string {
  // Linux gives the figure in kB: 204,800 becomes 200 MB. Where `/proc` doesn't exist the reading
  // fails and the cell stays empty.
  try {
    return `${(Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))![1]) / 1024).toFixed(0)} MB`;
  } catch {
    return "";
  }
}

// The outer block removes the folder even when the preparation fails; the inner one stops the
// gateway before that, so it no longer works on files that are being deleted.
try {
  await prepare();
  // The first start of a version compiles it.
  await stop((await start()).gateway);
  const { gateway, ready } = await start();
  try {
    const login = await call<{ token: string }>("POST", "/users/login", { username: user, password });
    Object.assign(headers, { Token: login.token, "Grpc-Metadata-tenant": ORG });
    // Checks the number of hits each time, so a filter that quietly finds too much or nothing
    // can't pass as a quick answer.
    const orders = async (filter: object, expected: number) => {
      const { pedidoList } = await call<{ pedidoList: PedidoJson[] }>("POST", "/pedidos/list", {
        types: ["ped"],
        filter: { limit: 50, ...filter },
      });
      if (pedidoList.length !== expected)
        throw new Error(`${JSON.stringify(filter)} found ${pedidoList.length}, not ${expected}.`);
      return pedidoList;
    };
    const products = (filter: object) =>
      call<{ produtoList: ProdutoJson[] }>("POST", "/produtos/list", { filter: { limit: 50, ...filter } });
    const methods = await call<{ paymentMethodList: PaymentMethodJson[] }>("POST", "/payment-method/list", {
      filter: {},
    });
    const cash = methods.paymentMethodList.find(({ tipoPagamento }) => tipoPagamento === "DINHEIRO")!;
    // Ten, one for each round of `time`, so that every measured payment goes to a fresh order.
    const unpaid = await Promise.all(
      Array.from({ length: 10 }, async () => {
        const { pedido } = await call<{ pedido: PedidoJson }>("POST", "/pedidos", { pedido: { tipo: "ped" } });
        await call("POST", `/pedidos/${pedido.id}/produtos`, {
          product: { produtoId: "coffee", quantidade: 1 },
          productId: newId(),
        });
        return pedido.id;
      }),
    );
    const pay = (id = "") =>
      call("POST", `/pedidos/${id}/payments`, {
        parentId: id,
        payments: [{ id: newId(), formaPagamentoId: cash.id, valorPago: 1.99 }],
      });
    const { inventario } = await call<{ inventario: { id: string } }>("POST", "/inventarios", { inventario: {} });
    const [, , newest] = await orders({}, 50);
    // All rules are about the one product that the measured items use. Rule 1 has 1 and 0.1
    // percent, rule 30 has 30 and 3 percent, while an item is added with quantity 1.
    for (let rule = 1; rule <= RULES; rule++) {
      const itens = [{ itemId: "coffee", quantidadeMaiorQue: rule }];
      await call("POST", "/descontos", { desconto: { nome: `Regra ${rule}`, descontoPercentual: rule / 10, itens } });
    }
    // A function and not a constant, so each call sends a new `productId`.
    const item = () => ({ product: { produtoId: "coffee", quantidade: 1 }, productId: newId() });
    const coffee = () => ({ produtoId: "coffee", quantidade: 1 });
    const billed: string[] = [];
    // 1,200 orders, made one after the other, in four portions of 300: round 0 takes indexes 0 to
    // 299, round 3 takes 900 to 1,199. None is sent to be billed twice.
    while (billed.length < 4 * BILLED) {
      const { pedido } = await call<{ pedido: PedidoJson }>("POST", "/pedidos", {
        pedido: { tipo: "ped", produtos: [coffee()] },
      });
      billed.push(pedido.id!);
    }
    const { person: firm } = await call<{ person: PersonJson }>("POST", "/pessoas", { person: { name: "Firma" } });
    const owed: PedidoJson[] = [];
    while (owed.length < 4 * PAID) {
      const { pedido } = await call<{ pedido: PedidoJson }>("POST", "/pedidos", {
        pedido: { tipo: "ped", pessoa: { id: firm.id }, produtos: [coffee()] },
      });
      owed.push(pedido);
    }
    // The sum is rounded to cents, because adding fractions such as 1.99 a hundred times can leave
    // a tiny remainder. An order without a total counts as 0.
    const payTogether = (orders: PedidoJson[]) =>
      callLong("/pedidos/payments", {
        parentIds: orders.map(({ id }) => id),
        payments: [
          {
            id: newId(),
            formaPagamentoId: cash.id,
            valorPago: Number(orders.reduce((sum, { valorTotal = 0 }) => sum + Number(valorTotal), 0).toFixed(2)),
          },
        ],
      });
    const scan = () => ({ ajusteId: "count", produto: { produtoId: "coffee", quantidade: 1 }, revisao: 1 });
    const visit = await call<{ token: string }>("POST", "/portal/login", {
      org_id: ORG,
      email: CUSTOMER.email,
      password,
    });
    // Takes the place of the shared headers, so these calls are made with the customer's token
    // alone.
    const asCustomer = { "content-type": "application/json", "Portal-Token": visit.token };
    const own = async (verb: string, path: string) =>
      void (await (await send(verb, path, {}, asCustomer)).arrayBuffer());
    const holders = (main: string) =>
      callLong("/convenios/contatos/list", { partnershipId: "clinic", pageSize: 20, filter: { main, limit: 20 } });
    const plan = {
      name: "Mensalidades",
      tipoDocumento: "TIPO_CONTRACT",
      agenda: "AGENDA_RELATIVA",
      diasDeEnvio: [0],
      canais: ["CANAL_EMAIL"],
    };
    // That of the sample company rests on holidays.
    const { billingPlanList } = await call<{ billingPlanList: { id: string }[] }>("POST", "/billing-plans/list", {});
    // Leaves only the plan made right below for the job that charges.
    for (const { id } of billingPlanList) await call("DELETE", `/billing-plans/${id}`, {});
    await call("POST", "/billing-plans", { billingPlan: plan });
    /** What the system does by itself each day; the maker can ask for it. */
    const job = async (name: string) => {
      const started = performance.now();
      const answer = await fetch(`http://localhost:${PORT}/api/job-runner/run`, {
        method: "POST",
        headers: { ...headers, "Grpc-Metadata-tenant": "tavensa" },
        body: JSON.stringify({ name }),
      });
      const { job: run } = (await answer.json()) as { job?: { lastMessage?: string } };
      // Reads the number with which the message begins. A missing message gives NaN, and an
      // ordering comparison with NaN is false; written as `>=` with a negation, that case fails
      // too, which a plain `<` would let through.
      if (!(Number.parseInt(run?.lastMessage ?? "", 10) >= DUE))
        throw new Error(`${name}: ${run?.lastMessage?.slice(0, 200) ?? answer.status}, not ${DUE}.`);
      // Each job is run once, so the second column stays empty.
      return [`${(performance.now() - started).toFixed(0)} ms`, ""];
    };
    /** What the system keeps once it rests. */
    const memory = async () => {
      await new Promise((resolve) => setTimeout(resolve, 12_000));
      return memoryOf(gateway.pid!);
    };
    // The lines are measured from top to bottom, each awaited before the next, so their calls
    // don't overlap. Some leave their mark: after its line the large order has had ten more items
    // added. Memory comes last, when the other work is done.
    const lines: string[][] = [
      ["ready", `${ready.toFixed(0)} ms`, "", "1000 ms"],
      ["first 50 orders, newest first", ...(await time(() => orders({}, 50))), "50 ms"],
      [
        "orders by status",
        ...(await time(() => orders({ conditions: [{ fieldName: "situacao", value: "PENDENTE" }] }, 50))),
        "50 ms",
      ],
      ["orders by a typed number", ...(await time((round) => orders({ main: String(104_242 + round) }, 1))), "50 ms"],
      [
        "one order saved",
        ...(await time((round) =>
          call("PUT", `/pedidos/${newest!.id}`, {
            pedido: { obs: `Entregar às ${round} h` },
            updateMask: { paths: ["obs"] },
          }),
        )),
        "50 ms",
      ],
      [
        `next item of an order with 500, among ${RULES} discount rules`,
        ...(await time(() => call("POST", "/pedidos/large/produtos", item()))),
        "100 ms",
      ],
      ["first 50 products by name", ...(await time(() => products({}))), "50 ms"],
      ["products by a typed word", ...(await time((round) => products({ main: digits(round) }))), "50 ms"],
      [
        "orders above an amount that none has",
        ...(await time(() =>
          orders(
            { conditions: [{ fieldName: "valorTotal", fieldType: "FLOAT", operator: "GTE", value: "1000000" }] },
            0,
          ),
        )),
        "100 ms",
      ],
      [
        `next scan in a count of ${COUNTED.toLocaleString("en")} lines`,
        ...(await time(() => call("POST", "/ajuste-estoque/produto", scan()))),
        "50 ms",
      ],
      ["a sale paid at the till", ...(await time((round) => pay(unpaid[round]))), "50 ms"],
      [
        "orders by the name of an item",
        ...(await time((round) =>
          orders(
            {
              conditions: [{ fieldName: "produtos[*].nome", operator: "CONTAINS", value: `Produto ${digits(round)}` }],
            },
            50,
          ),
        )),
        "200 ms",
      ],
      [
        `fill-ups that wait to be paid, among ${FILL_UPS.toLocaleString("en")}`,
        ...(await time(() =>
          call("POST", "/posto/abastecimentos/list", {
            filter: { limit: 50, conditions: [{ fieldName: "situacao", value: "SITUACAO_PENDENTE" }] },
          }),
        )),
        "50 ms",
      ],
      [
        `a day's closing of ${NOZZLES} nozzles`,
        ...(await time(() =>
          call("POST", "/posto/abastecimentos/resumo-por-bico", {
            dataHoraInicial: filled(FILL_UPS - 1440),
            dataHoraFinal: filled(FILL_UPS),
          }),
        )),
        "1000 ms",
      ],
      [
        `the newest orders of a customer with ${OWN.toLocaleString("en")}, in the portal`,
        ...(await time(() => own("POST", "/portal/orders/list"))),
        "100 ms",
      ],
      ["what the portal shows him first", ...(await time(() => own("GET", "/portal/dashboard"))), "300 ms"],
      [
        `a holder among ${HOLDERS.toLocaleString("en")} of an agreement`,
        ...(await time((round) => holders(digits(4242 + round)))),
        "50 ms",
      ],
      [
        "a scan while somebody exports all products, at most",
        ...(await besides(
          () => callLong("/produtos/export", { format: "EXPORT_FORMAT_CSV" }),
          () => call("POST", "/ajuste-estoque/produto", scan()),
        )),
        "200 ms",
      ],
      [
        "while somebody makes an inventory of them",
        ...(await besides(
          () => callLong(`/inventarios/${inventario.id}/gerar`, {}),
          () => call("POST", "/ajuste-estoque/produto", scan()),
        )),
        "200 ms",
      ],
      [
        "while somebody changes all their prices",
        ...(await besides(
          () => callLong("/altera_preco", { tipoPrecoAlterar: "avista", percentual: 5 }),
          () => call("POST", "/ajuste-estoque/produto", scan()),
        )),
        "200 ms",
      ],
      [
        "while somebody writes an order of 500 items, beside the first and a later one",
        ...(await besidesEach(
          () => callLong("/pedidos", { pedido: { tipo: "ped", produtos: Array.from({ length: 500 }, coffee) } }),
          () => call("POST", "/ajuste-estoque/produto", scan()),
        )),
        "200 ms",
      ],
      [
        `while somebody makes one note of ${BILLED} orders, the same`,
        ...(await besidesEach(
          (round) =>
            callLong("/pedidos/gera-nf", {
              ids: billed.slice(round * BILLED, (round + 1) * BILLED),
              tipo: "nfe",
              apenasGerar: true,
            }),
          () => call("POST", "/ajuste-estoque/produto", scan()),
        )),
        "200 ms",
      ],
      [
        `while somebody receives one payment for ${PAID} orders, the same`,
        ...(await besidesEach(
          (round) => payTogether(owed.slice(round * PAID, (round + 1) * PAID)),
          () => call("POST", "/ajuste-estoque/produto", scan()),
        )),
        "200 ms",
      ],
      [
        `first 50 of ${CONTRACTS.toLocaleString("en")} contracts`,
        ...(await time(() => call("POST", "/pedidos/list", { types: ["TIPO_CONTRACT"], filter: { limit: 50 } }))),
        "200 ms",
      ],
      [`a day's charges of ${DUE} contracts`, ...(await job("vendas.cobrancas")), "5000 ms"],
      [`a day's renewals of ${DUE} contracts`, ...(await job("vendas.recorrentes")), "5000 ms"],
      ...(await supportLines(call, time)),
      ["memory at rest, with the threads that read", await memory(), "", "300 MB"],
    ];
    // Each line must have four cells: name, first, then, target. A missing one would stop the run
    // here, after all the measuring.
    const table = [["", "first", "then", "target"], ...lines];
    const widths = table[0]!.map((_, column) => Math.max(...table.map((row) => row[column]!.length)));
    console.log(
      `\n${ORDERS.toLocaleString("en")} orders, ${PRODUCTS.toLocaleString("en")} products, ${TITLES.toLocaleString("en")} titles, ${CASES.toLocaleString("en")} conversations\n`,
    );
    for (const row of table)
      console.log(
        row.map((text, column) => (column ? text.padStart(widths[column]!) : text.padEnd(widths[column]!))).join("   "),
      );
  } finally {
    await stop(gateway);
  }
} finally {
  // Tries again up to five times, as files can stay busy for a moment after the process has ended.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
