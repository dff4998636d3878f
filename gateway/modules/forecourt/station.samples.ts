/** A fuel station with its forecourt, two fleets and two months of fill-ups, paid and written into the fuel book. */
import { AbastecimentoSchema, type AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { BombaSchema } from "#schema/bomba/bomba_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { FrentistaSchema } from "#schema/frentista/frentista_pb.js";
import { LmcSchema } from "#schema/lmc/lmc_pb.js";
import { MedicaoSchema } from "#schema/medicao/medicao_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { AgenteSchema } from "#schema/pista/pista_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { TanqueSchema } from "#schema/tanque/tanque_pb.js";
import { VeiculoSchema, type VeiculoJson } from "#schema/veiculo/veiculo_pb.js";
import { cnpjDigit } from "../../../src/core/format/text.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, lineTotal } from "../../../src/core/money/money.ts";
import { litres3 } from "../../../src/modules/forecourt/shared/fuel.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { readMessage, type JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import { noteExample } from "../../core/samples/examples.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { SALE, titleKey } from "../orders/shared/saleTitles.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { dateBack, makeTitles } from "../titles/shared/titles.ts";
import { pair, PLAYED } from "./agent.ts";
import { settled, sum } from "./sheet.ts";
import { credentialDigest } from "./shared/credentials.ts";
import { profileIds, sampleProfiles } from "../tax/shared/sampleProfiles.ts";
import { FUEL_STATION, isFuelStation } from "./shared/trade.ts";

/**
 * The constructor picks from payment methods that exist already, and the sample updates the config
 * only if there is one, so both have to be made before it runs.
 */
export const after = ["config", "fiscalProfiles", "paymentMethods", "person", "soldDocuments", "titles"];

/**
 * Counted back from yesterday: day() runs for ages 60 down to 1, and today gets only the waiting
 * fill-ups of now().
 */
const DAYS = 60;
const MINUTE = 60_000;

/** Their ICMS, IBS and CBS were charged before they reach the station; ethanol is taxed as other goods are. */
const paidBefore = { tributacaoId: profileIds.fuel, tributacaoNome: sampleProfiles.fuel.nome };
/**
 * A new fuel goes at the end: tanks refers to these entries by index, and codigoProduto (C1 to C4)
 * follows from it too.
 */
const fuels = [
  {
    nome: "Gasolina comum",
    codigoAnp: "320102001",
    ncm: "27101259",
    valorUnitario: 6.199,
    precoVendaAprazo: 6.299,
    ...paidBefore,
  },
  {
    nome: "Gasolina aditivada",
    codigoAnp: "320102002",
    ncm: "27101259",
    valorUnitario: 6.399,
    precoVendaAprazo: 6.499,
    ...paidBefore,
  },
  { nome: "Etanol comum", codigoAnp: "810101001", ncm: "22071090", valorUnitario: 4.299, precoVendaAprazo: 4.399 },
  {
    nome: "Diesel S10",
    codigoAnp: "820101034",
    ncm: "27101921",
    valorUnitario: 5.899,
    precoVendaAprazo: 5.999,
    ...paidBefore,
  },
];
/** The fuel of each tank and of each nozzle, by its place in the list above. */
const tanks = [0, 1, 2, 3, 3];
/**
 * Tank numbers count from 1: the second nozzle draws from tank 3, whose entry in tanks is 2,
 * ethanol. Two neighbours share a pump, so these eight entries fill the four pumps that
 * makeForecourt creates.
 */
const nozzles = [
  { tank: 1 },
  { tank: 3 },
  { tank: 1 },
  { tank: 2 },
  { tank: 1 },
  { tank: 3 },
  { tank: 4 },
  { tank: 5 },
];
const attendants = ["Davi Moura", "Rosângela Prado", "Wagner Lacerda", "Ivone Peixoto", "Caio Brandão", "Débora Sales"];
/**
 * root lacks the two check digits, which withDigits adds. Whatever stands beside nome, root and
 * drivers is spread into the fleet's agreement and overrides the common terms there.
 */
const fleets = [
  {
    nome: "Transportes Vale do Rio Ltda",
    root: "174082530001",
    drivers: ["Nelson Faria", "Samuel Pinto", "Geraldo Assis"],
    limiteLitrosAbastecimento: 300,
    nfeNaFatura: true,
    exigeMotorista: true,
  },
  {
    nome: "Construtora Pedra Alta Ltda",
    root: "293516470001",
    drivers: ["Otávio Lima", "Marcos Vinícius Dias"],
    limiteLitrosAbastecimento: 80,
    limiteLitrosMes: 900,
    exigeMotorista: false,
  },
];

const city = { city: "Nova Lima", cityCode: "3144805", state: "MG" };

/**
 * Completes a twelve-digit CNPJ root. The second check digit is calculated over the root and the
 * first digit together, so the two can't be made in one step or in the other order.
 */
const withDigits = (root: string) => {
  const tenth = root + cnpjDigit(root);
  return tenth + cnpjDigit(tenth);
};

/**
 * Holds the running state of the simulated station: the meter of each nozzle, the litres in each
 * tank, the km of each vehicle and the last order number. Fill-ups move these on, so the days have
 * to be made in order of date, and now() comes last.
 */
class Station {
  private readonly context: Context;
  private readonly dice: Dice;
  private readonly fuels: ProdutoJson[];
  private readonly staff: PersonJson[];
  /**
   * sell() raises km in this list and copies it to the order; the vehicle's stored record isn't
   * updated here.
   */
  private readonly vehicles: (VeiculoJson & { owner: PersonJson; km: number })[] = [];
  private readonly onAccount: PaymentMethodJson;
  private readonly methods: PaymentMethodJson[];
  /**
   * Totaliser of each nozzle, by index from 0. The first starts at 812,000 and the second at
   * 853,377, so no two begin with the same figure.
   */
  private readonly readings = nozzles.map((_, index) => 812_000 + index * 41_377);
  /**
   * Litres in each tank by index. They start at the 9000 that the constructor books into stock for
   * each tank.
   */
  private readonly levels = tanks.map(() => 9000);
  /**
   * The last order number given. sell() counts it up by itself, and now() brings the stored
   * counter up to it.
   */
  private number = 0;

  constructor(context: Context) {
    this.context = context;
    this.dice = makeDice(`${context.orgId} station`);
    this.fuels = fuels.map((fuel, index) => {
      const product = context.records(ProdutoSchema).create({
        ...fuel,
        un: "LT",
        situacao: "ATIVO",
        codigoProduto: `C${index + 1}`,
        precoCusto: litres3(fuel.valorUnitario * 0.88),
      });
      // Tanks that share a fuel are added up: diesel stands twice in tanks, so its stock begins at
      // 18,000 litres, and that of each other fuel at 9000.
      const quantidade = 9000 * tanks.filter((fuelOfTank) => fuelOfTank === index).length;
      moveStock(context, { origem: "AJUSTE", origemId: product.id!, referencia: "Estoque inicial" }, [
        { lineId: "1", produtoId: product.id!, quantidade, custoUnitario: product.precoCusto },
      ]);
      return product;
    });
    // Codes F01 to F06 follow the place in attendants. serve() works the code out again from the
    // index in staff, so both lists have to keep the same order.
    this.staff = attendants.map((name, index) => {
      const person = context.records(PersonSchema).create({ name, tags: [{ value: "employee" }] });
      // The attendant's four-digit code follows from his card.
      context.records(FrentistaSchema).create({
        pessoaId: person.id,
        pessoaNome: name,
        codigo: `F0${index + 1}`,
        credencial: credentialDigest(context, `100${index + 1}`),
      });
      return person;
    });
    // What customers without a fleet pay with. A method with a discount is left out, since sell()
    // enters the full amount of the fill-up as paid.
    this.methods = context
      .records(PaymentMethodSchema)
      .list()
      .filter(
        ({ tipoPagamento, descontoPercentual }) =>
          ["DINHEIRO", "CARTAO DEBITO", "CARTAO CREDITO"].includes(tipoPagamento!) && !descontoPercentual,
      );
    // The one method for fleets: makeFleets writes it into both agreements, and sell() uses it
    // whenever a fill-up has a vehicle.
    this.onAccount = context.records(PaymentMethodSchema).create({
      nome: "Convênio de frota",
      tipoPagamento: "CREDIARIO",
      lancarContasReceber: true,
      disponivelVenda: true,
      naoEmiteNfce: true,
    });
    // Nozzles and tanks take their product ids from this.fuels, and the agreements need
    // this.onAccount, so these calls have to follow the assignments above.
    this.makeForecourt();
    this.makeFleets();
  }

  /**
   * Tank numbers count from 1 and the lists from 0: tank 5 gives tanks[4] = 3, which is Diesel
   * S10. It hands out the very object held in this.fuels, on which the === comparisons in day()
   * rely.
   */
  private fuelOf = (tank: number) => this.fuels[tanks[tank - 1]!]!;

  private makeForecourt(): void {
    const { context } = this;
    for (let numero = 1; numero <= 4; numero++) {
      context.records(BombaSchema).create({
        numero: String(numero),
        modelo: "Dupla 4200",
        fabricante: "Bombas do Vale",
        numeroSerie: `BV42${numero}07`,
        lacres: [{ numero: `INM-77${numero}`, dataAplicacao: startOf(addDays(today(), -200)) }],
      });
    }
    tanks.forEach((_, index) => {
      const fuel = this.fuelOf(index + 1);
      context.records(TanqueSchema).create({
        numero: index + 1,
        nome: `TANQUE 0${index + 1} ${fuel.nome!.toUpperCase()}`,
        produtoId: fuel.id,
        produtoNome: fuel.nome,
        capacidade: 15_000,
      });
    });
    // The nozzle records and the agent's picture of the forecourt come from the same pass, so that
    // numbers, products and cash prices agree.
    const bicos = nozzles.map(({ tank }, index) => {
      const { id, nome, valorUnitario, precoVendaAprazo } = this.fuelOf(tank);
      // Nozzles 1 and 2 sit on pump 1, nozzles 7 and 8 on pump 4: Math.floor(6 / 2) + 1 = 4.
      // serve() uses the same formula.
      const [numero, numBomba] = [index + 1, String(Math.floor(index / 2) + 1)];
      context.records(BicoSchema).create({
        numero,
        numBomba,
        numTanque: String(tank),
        produtoId: id,
        produtoNome: nome,
        precoAvista: valorUnitario,
        precoAprazo: precoVendaAprazo,
        tipoPreco: "avista",
      });
      return { numero, bomba: numBomba, tanque: String(tank), produto: nome!.toUpperCase(), preco: valorUnitario };
    });
    // pair() has to leave an agent record behind: the next lines take the first one listed and
    // write the nozzles and tanks into it.
    pair(context, PLAYED);
    const [agent] = context.records(AgenteSchema).list();
    context.records(AgenteSchema).update(agent!.id!, {
      ...agent!,
      aceitaComandos: true,
      pista: { bicos, tanques: tanks.map((_, index) => ({ numero: String(index + 1), capacidade: 15_000 })) },
    });
  }

  private makeFleets(): void {
    const { context, onAccount } = this;
    fleets.forEach(({ nome, root, drivers, ...terms }, index) => {
      const owner = context.records(PersonSchema).create({
        name: nome,
        cpfCnpj: withDigits(root),
        tags: [{ value: "customer" }],
        address: [
          {
            id: "1",
            types: ["Principal"],
            zipCode: "34000180",
            address: "Rua Madre Tereza",
            number: String(120 + index * 77),
            neighborhood: "Centro",
            ...city,
          },
        ],
      });
      context.records(ConvenioSchema).create({
        pessoaId: owner.id,
        pessoaNome: nome,
        ativo: true,
        fechamento: index + 2,
        diaFechamento: 25,
        prazoVencimentoDias: 10,
        formaPagamentoId: onAccount.id,
        formaPagamentoNome: onAccount.nome,
        exigeKm: true,
        bloqueiaAtrasoDias: 5,
        viasComprovante: 1,
        ...terms,
      });
      for (let place = 0; place < 5; place++) {
        // Digit, letter and ending all follow from place, so the ten plates differ: place 2 of the
        // first fleet gives RVT3C34.
        const placa = `${index ? "QXP" : "RVT"}${place + 1}${"ABCDE"[place]}${20 + place * 7}`;
        // Vehicles at odd places know only the fleet's first driver, the others all of them. The
        // first vehicle of each fleet also has a daily limit of its own.
        const vehicle = context.records(VeiculoSchema).create({
          placa,
          descricao: index ? `Caminhonete ${place + 1}` : `Caminhão ${place + 1}`,
          pessoaId: owner.id,
          pessoaNome: nome,
          tag: `TAG${index + 1}0${place + 1}`,
          motoristas: (place % 2 ? drivers.slice(0, 1) : drivers).map((driver) => ({ nome: driver, cpf: "" })),
          ...(!place && { limiteLitrosDia: 200 }),
        });
        // The owner goes along so that sell() can fill in the customer and the title without
        // another lookup.
        this.vehicles.push({ ...vehicle, owner, km: 84_000 + place * 12_340 });
      }
    });
  }

  /** Stores a record without history, which would double two months of data. */
  private keep(desc: typeof AbastecimentoSchema | typeof PedidoSchema, id: string, record: object): void {
    // Writing past context.records means that the caller has to bring what a stored record needs:
    // the id, the timestamps and, for an order, its number.
    this.context.store.put(desc.typeName, this.context.orgId, {
      id,
      data: readMessage(desc, { ...record, id }) as JsonObject,
    });
    noteExample(this.context.orgId, id, desc.typeName);
  }

  /** A fill-up at a nozzle; `waits`: it is not paid yet. */
  private serve(index: number, at: number, waits = false): AbastecimentoJson {
    const { dice } = this;
    const { tank } = nozzles[index]!;
    const fuel = this.fuelOf(tank);
    const isDiesel = fuel.nome === "Diesel S10";
    // A waiting fill-up has no vehicle. Of the others, 45 % of the diesel and 6 % of the other
    // fuels go to a fleet, to any of its vehicles, whatever they usually burn.
    const vehicle = !waits && dice.chance(isDiesel ? 0.45 : 0.06) ? dice.pick(this.vehicles) : undefined;
    // Drawn in thousandths of a litre: diesel takes 40 to 78 litres, the other fuels 8 to 48.
    const volume = (isDiesel ? dice.between(40_000, 78_000) : dice.between(8_000, 48_000)) / 1000;
    const valorTotal = fromCents(lineTotal(fuel.valorUnitario, volume));
    // A fill-up starts where the last one at its nozzle ended, so the meter has no gaps. That is
    // why calls for a nozzle have to come in order of time. Rounding at each step keeps float
    // remainders from adding up over the days.
    const encerranteInicial = litres3(this.readings[index]!);
    const encerranteFinal = litres3(encerranteInicial + volume);
    this.readings[index] = encerranteFinal;
    this.levels[tank - 1]! -= volume;
    const who = dice.pick(this.staff);
    const moment = new Date(at).toISOString();
    // Made before the sale, because the order line refers to it in postoAbastecimentoIds and
    // origemId is built from it.
    const id = newId();
    const base: AbastecimentoJson = {
      id,
      createdAt: moment,
      updatedAt: moment,
      origemId: `amostra-${id}`,
      marca: PLAYED,
      numBico: index + 1,
      numBomba: String(Math.floor(index / 2) + 1),
      numTanque: String(tank),
      produtoId: fuel.id,
      produtoNome: fuel.nome,
      codigoAnp: fuel.codigoAnp,
      volume,
      precoUnitario: fuel.valorUnitario,
      valorTotal,
      encerranteInicial,
      encerranteFinal,
      dataHora: moment,
      frentistaCodigo: `F0${this.staff.indexOf(who) + 1}`,
      frentistaId: who.id,
      frentistaNome: who.name,
      ...(vehicle && { postoVeiculoId: vehicle.id, postoPlaca: vehicle.placa, veiculoTag: vehicle.tag }),
    };
    // The order is made first, as the stored fill-up carries its id and number. base stays without
    // them and is what the caller gets; day() needs just the product and the amount from it.
    const sale = waits ? undefined : this.sell(base, vehicle);
    this.keep(AbastecimentoSchema, id, {
      ...base,
      situacao: sale ? "SITUACAO_VENDIDO" : "SITUACAO_PENDENTE",
      pedidoId: sale?.id,
      pedidoNumero: sale?.numero,
    });
    return base;
  }

  /**
   * Makes and stores the closed, paid order for one fill-up. With a vehicle it goes on the fleet's
   * account in one instalment and names customer, plate, km and driver; without one it is paid by
   * a method drawn from this.methods and names no customer.
   */
  private sell(fillUp: AbastecimentoJson, vehicle: Station["vehicles"][number] | undefined): PedidoJson {
    const { context, dice } = this;
    const { dataHora: createdAt, produtoId, produtoNome, volume, precoUnitario, valorTotal } = fillUp;
    const method = vehicle ? this.onAccount : dice.pick(this.methods);
    const id = newId();
    // Litres times an assumed distance per litre, varied by 8 % either way: 50 litres in a
    // "Caminhão" add about 120 to 140 km, in a "Caminhonete" more. It has to happen before the
    // order is built, which carries the new km.
    if (vehicle)
      vehicle.km += Math.round(
        Number(volume) * (vehicle.descricao!.startsWith("Caminhão") ? 2.6 : 9) * (0.92 + dice.next() * 0.16),
      );
    // Due ten days from today, whatever the day of the fill-up, so no invoice is overdue when the
    // sample is made.
    const parcelas = vehicle
      ? [{ id: `${id}-p-1`, numero: 1, valor: valorTotal, vencimento: startOf(addDays(today(), 10)) }]
      : [];
    const payment = {
      id: `${id}-p`,
      situacao: "EFETIVADO",
      formaPagamentoId: method.id,
      formaPagamentoNome: method.nome,
      tipoPagamento: method.tipoPagamento,
      valorPago: valorTotal,
      valorLiquido: valorTotal,
      numeroParcelas: parcelas.length,
      parcelas,
      createdAt,
      updatedAt: createdAt,
    };
    // The timestamps are those of the fill-up, so the order falls on its day. The line copies
    // litres, price and meter readings and points back to the fill-up, which in turn stores this
    // order's id and number.
    const order = settleOrder({
      id,
      tipo: "ped",
      numero: ++this.number,
      situacao: "FECHADO",
      orgId: context.orgId,
      createdAt,
      dataHoraRegistro: createdAt,
      dataHoraFechamento: createdAt,
      dataHoraEntrega: createdAt,
      updatedAt: createdAt,
      revisao: 1,
      origin: { name: "Pista" },
      deviceInfo: { appType: "APP_TYPE_PDV" },
      ...(vehicle && {
        pessoa: customerOf(vehicle.owner),
        postoVeiculoId: vehicle.id,
        postoPlaca: vehicle.placa,
        postoKm: vehicle.km,
        postoMotoristaNome: dice.pick(vehicle.motoristas ?? []).nome,
      }),
      produtos: [
        {
          id: `${id}-1`,
          pedidoId: id,
          numeroItem: 1,
          produtoId,
          nome: produtoNome,
          un: "LT",
          quantidade: volume,
          valorUnitario: precoUnitario,
          valorUnitarioOriginal: precoUnitario,
          codigoAnp: fillUp.codigoAnp,
          stockDecreaseApplied: true,
          postoNumBico: String(fillUp.numBico),
          postoNumBomba: fillUp.numBomba,
          postoNumTanque: fillUp.numTanque,
          postoEncerranteInicial: fillUp.encerranteInicial,
          postoEncerranteFinal: fillUp.encerranteFinal,
          postoAbastecimentoIds: [fillUp.id!],
          postoFrentistaId: fillUp.frentistaId,
          postoFrentistaNome: fillUp.frentistaNome,
        },
      ],
      pagamentos: [payment],
    });
    this.keep(PedidoSchema, id, order);
    // Older invoices are paid.
    if (vehicle && Date.parse(createdAt!) > Date.now() - 8 * 24 * 60 * MINUTE) {
      // The key is made from the payment and its instalment, which the order holds too, so the
      // title can be traced to its sale. A fill-up nine days old gets no title.
      const [title] = makeTitles(context, { tipo: "rec", origem: SALE, origemId: titleKey(payment, parcelas[0]!) }, [
        {
          key: titleKey(payment, parcelas[0]!),
          descricao: `Pedido nº ${order.numero} ${method.nome}`,
          valor: valorTotal,
          vencimento: parcelas[0]!.vencimento,
          pessoaId: vehicle.owner.id,
          pessoaNome: vehicle.owner.name,
          pessoaCpfCnpj: vehicle.owner.cpfCnpj,
          tipoPagamento: method.tipoPagamento,
          formaPagamentoPadrao: { formaPagamentoId: method.id, formaPagamentoNome: method.nome },
        },
      ]);
      // The title is made now for a sale of up to eight days ago, so it is moved back to the time
      // of the fill-up.
      dateBack(context, title!.id!, createdAt!);
    }
    return order;
  }

  /**
   * Stores one automatic reading for each tank and gives the same rounded volumes back in the
   * order of tanks, so the closing stock on the sheets is exactly what was measured.
   */
  private measure(at: number): number[] {
    const dataHora = new Date(at).toISOString();
    return this.levels.map((level, index) => {
      const volume = Math.round(level);
      const fuel = this.fuelOf(index + 1);
      this.context.records(MedicaoSchema).create({
        tanqueNumero: index + 1,
        produtoId: fuel.id,
        produtoNome: fuel.nome,
        volume,
        agua: 2,
        temperatura: 24,
        nivel: Math.round(volume / 6),
        dataHora,
        origem: "AUTOMATICA",
      });
      return volume;
    });
  }

  /** Makes a whole day: fill-ups, measurements, and a sheet for each fuel. */
  day(data: Day): void {
    const { dice } = this;
    const start = Date.parse(startOf(data));
    // Copies, because serve() and the delivery below change both lists in place. The sheets need
    // the morning's values.
    const opening = [...this.levels];
    const meters = [...this.readings];
    // A tank below 4500 litres gets 10,000 before the first car: 4400 becomes 14,400, still within
    // the capacity of 15,000. received keeps 10,000 or 0 for each tank, for the receipts on the
    // sheet.
    const received = this.levels.map((level, index) => (level < 4500 ? ((this.levels[index]! += 10_000), 10_000) : 0));
    // Three cars at each nozzle, 24 a day, between six in the morning and ten at night.
    const cars = nozzles.flatMap((_, index) =>
      Array.from({ length: 3 }, () => ({
        index,
        at: start + dice.between(6 * 60, 22 * 60) * MINUTE + dice.between(0, 59) * 1000,
      })),
    );
    // Sorted over all nozzles before serving, so that meters rise and order numbers run with the
    // clock.
    const served = cars.sort((a, b) => a.at - b.at).map(({ index, at }) => this.serve(index, at));
    // Some fuel evaporates each day.
    this.levels.forEach((level, index) => (this.levels[index] = level - dice.between(0, 9)));
    // At 23:50, after the last car and after the evaporation, so that the missing litres show up
    // as a loss on the sheet.
    const closing = this.measure(start + (23 * 60 + 50) * MINUTE);
    // One sheet for each fuel. own holds the indexes of its tanks, two for diesel and one for each
    // other fuel; opening, received and closing are read by the same indexes.
    for (const fuel of this.fuels) {
      const own = tanks.flatMap((_, index) => (this.fuelOf(index + 1) === fuel ? index : []));
      const vendas = nozzles.flatMap(({ tank }, index) =>
        this.fuelOf(tank) === fuel
          ? [
              {
                numeroBico: index + 1,
                numeroTanque: tank,
                abertura: litres3(meters[index]!),
                fechamento: litres3(this.readings[index]!),
                vendasNoBico: litres3(this.readings[index]! - meters[index]!),
              },
            ]
          : [],
      );
      const sheets = this.context.records(LmcSchema);
      // settled() adds the received litres, the book stock and the loss: 9000 at opening, 100 sold
      // and 8895 measured leave -5. The day's value is summed in whole cents, so no float
      // remainder gets in.
      sheets.create(
        settled({
          numero: sheets.nextNumber("numero", { produtoId: fuel.id }),
          data,
          produtoId: fuel.id,
          produtoNome: fuel.nome,
          custoLitro: fuel.custoMedio || fuel.precoCusto,
          vendas,
          tanques: own.map((index) => ({
            numero: index + 1,
            abertura: Math.round(opening[index]!),
            conciliacao: closing[index],
          })),
          entradas: own.flatMap((index) =>
            received[index]
              ? [
                  {
                    numeroNf: String(dice.between(10_000, 99_999)),
                    dataNf: data,
                    numeroTanque: index + 1,
                    volumeRecebido: received[index],
                  },
                ]
              : [],
          ),
          estoqueAbertura: sum(own.map((index) => Math.round(opening[index]!))),
          vendasDiaQtde: sum(vendas.map(({ vendasNoBico }) => vendasNoBico)),
          estoqueFechamento: sum(own.map((index) => closing[index])),
          vendasDiaValor: fromCents(
            served
              .filter(({ produtoId }) => produtoId === fuel.id)
              .reduce((total, { valorTotal }) => total + Math.round(Number(valorTotal) * 100), 0),
          ),
        }),
      );
    }
  }

  /** Makes fill-ups that still wait to be paid. */
  now(): void {
    // Nozzles 1, 3, 7 and 3 again, nine, seven, five and three minutes ago. They run from the
    // oldest on, so the meter of nozzle 3 goes on correctly.
    [0, 2, 6, 2].forEach((index, place) => this.serve(index, Date.now() - (9 - place * 2) * MINUTE, true));
    // A minute ago is after the last of these fill-ups, so the reading already lacks their litres.
    this.measure(Date.now() - MINUTE);
    const orders = this.context.records(PedidoSchema);
    // sell() numbered its orders past the stored counter. Counting that up to this.number keeps
    // the next order from getting a number already in use; a counter that is further on stays as
    // it is.
    while (orders.lastNumber("numero", { tipo: "ped" }) < this.number) orders.nextNumber("numero", { tipo: "ped" });
  }
}

/**
 * A company of another trade gets nothing. For a fuel station the config and company data come
 * first, then the constructor's forecourt and fleets, then the past days from the oldest on, and
 * today's waiting fill-ups last.
 */
const sample: Sample = (context) => {
  if (!isFuelStation(context)) return;
  const configs = context.records(ConfigSchema);
  const config = configs.find(context.orgId);
  if (config) configs.update(context.orgId, { ...config, ramoAtividade: FUEL_STATION });
  // Data that fiscal notes need.
  context.orgs.update(context.orgId, {
    ...context.orgs.get(context.orgId),
    ie: "0623079040081",
    endCep: "34006042",
    endEndereco: "Avenida José Bernardo de Barros",
    endNumero: "1450",
    endBairro: "Cascalho",
    endCidade: city.city,
    endCidadeCodigo: city.cityCode,
    endUf: city.state,
    telefone: "3135415500",
  });
  const station = new Station(context);
  for (let age = DAYS; age > 0; age--) station.day(addDays(today(), -age));
  station.now();
};
export default sample;
export const demoOnly = true;
