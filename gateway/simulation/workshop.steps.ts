/** Hours of work, and their notes. Rita's company keeps the ISS and pays it to the city itself. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { NfseJson, TomadorJson } from "#schema/nfse/nfse_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { reais, TAXES, type Deal } from "./paper.ts";
import { cents, openTitles } from "./sales.ts";
import { stagedWorks, type StagedWork } from "./stages.ts";
import { step } from "./story.ts";
import { COMPANY, customers, perTown, type Town } from "./town.ts";

const HOUR = 15000;
const ISS = 0.05;

interface Job extends Deal {
  customer: "Rita";
  hours: number;
  /** Of its note. */
  note?: string;
  isPaid?: boolean;
}
const jobs = perTown((): Job[] => []);
const withheldOf = ({ hours }: Job) => Math.round(hours * HOUR * ISS);
const textOf = ({ hours }: Job) => `the ${hours} hours of work`;

async function pay(town: Town, job: Job, isOnCredit = false): Promise<void> {
  const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${job.id}`);
  const asked = cents(pedido.divida);
  town.paper.ask("Rita", `“Receber” of ${textOf(job)}`, asked, town.paper.owes("Rita", job));
  // Credit is given at Bruna's till, and the office gets the money.
  await town.call(isOnCredit ? "Bruna" : "Ana", "POST", `/pedidos/${job.id}/payments`, {
    payments: [{ formaPagamentoId: isOnCredit ? "credit" : "pix", valorPago: pedido.divida }],
  });
  job.isPaid = true;
  if (isOnCredit) {
    town.signed.push({ by: "Bruna", cents: asked, sale: job });
    return;
  }
  town.paper.pay("Rita", "bank", asked, "Ana", job);
  town.tell(`She pays ${reais(asked)}.`);
}

/** Issues the note of all that has none yet, or of the first line alone; also of others beside it. */
async function issueNote(
  town: Town,
  { id }: Deal,
  isFirstAlone = false,
  others: string[] = [],
  tomador?: TomadorJson,
): Promise<string> {
  const request = { ids: [id, ...others], tipo: "nfse", apenasGerar: true };
  const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos/gera-nf", request);
  const path = `/nfse/${pedido.nfseId}`;
  let { nfse } = await town.call<{ nfse: NfseJson }>("Ana", "GET", path);
  for (const line of isFirstAlone ? nfse.servicos!.slice(1) : [])
    ({ nfse } = await town.call<{ nfse: NfseJson }>("Ana", "DELETE", `${path}/servicos/${line.id}`));
  const { fields: _, ...note } = nfse;
  const named = { ...note, tomador: { ...note.tomador, ...tomador } };
  await town.call("Ana", "PUT", path, { nfse: { ...named, impostos: { ...note.impostos, issReter: true } } });
  await town.call("Ana", "POST", "/nfse/emitir", { nfse: { id: pedido.nfseId } });
  return pedido.nfseId!;
}

async function issue(town: Town, job: Job): Promise<void> {
  job.note = await issueNote(town, job);
  town.paper.owe("Rita", COMPANY, -withheldOf(job), TAXES, job);
  town.tell(`Its note says that she keeps ${reais(withheldOf(job))}.`);
}

export const work = step<{ hours: number; isPaidFirst: boolean; isOnCredit: boolean }>({
  weight: 3,
  draw: (choice) => ({
    hours: choice.number(1, 7),
    isPaidFirst: choice.one([false, true]),
    isOnCredit: choice.one([false, true]),
  }),
  says: ({ hours, isPaidFirst, isOnCredit }) =>
    `Ana sells Rita ${hours} hours of work at ${reais(HOUR)}, and ${isPaidFirst ? (isOnCredit ? "gives her credit" : "gets the money") : "issues the note"}.`,
  take: async ({ hours, isPaidFirst, isOnCredit }, town) => {
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: {
        tipo: "ped",
        pessoa: { id: "rita", nome: "Rita" },
        servicos: [{ servicoId: "hour", quantidade: hours }],
      },
    });
    const job: Job = { id: pedido.id!, customer: "Rita", hours };
    jobs(town).push(job);
    town.paper.owe("Rita", COMPANY, hours * HOUR, "work", job);
    await (isPaidFirst ? pay(town, job, isOnCredit) : issue(town, job));
  },
});

export const payWork = step<{ job: Job; isOnCredit: boolean }>({
  weight: 6,
  draw: (choice, town) => ({
    job: choice.one(jobs(town).filter(({ isPaid }) => !isPaid)),
    isOnCredit: choice.one([false, true]),
  }),
  says: ({ job, isOnCredit }) => `Rita pays ${textOf(job)} ${isOnCredit ? "later, on credit" : "by Pix"}.`,
  take: ({ job, isOnCredit }, town) => pay(town, job, isOnCredit),
});

export const noteWork = step<{ job: Job }>({
  weight: 6,
  draw: (choice, town) => ({ job: choice.one(jobs(town).filter(({ note }) => !note)) }),
  says: ({ job }) => `Ana issues the note of ${textOf(job)}.`,
  take: ({ job }, town) => issue(town, job),
});

export const cancelNoteOfWork = step<{ job: Job }>({
  weight: 3,
  draw: (choice, town) => ({ job: choice.one(jobs(town).filter(({ note, isPaid }) => note && isPaid)) }),
  says: ({ job }) => `Ana cancels the note of ${textOf(job)}.`,
  take: async ({ job }, town) => {
    await town.call("Ana", "POST", "/nfse/cancelar", {
      id: job.note,
      codigoCancelamento: "CODIGO_CANCELAMENTO_OUTROS",
      motivoCancelamento: "Emitida com o texto errado",
    });
    job.note = undefined;
    town.paper.owe("Rita", COMPANY, withheldOf(job), TAXES, job);
  },
});

/** Who has the work done for his own firm may want its name on the note, also in a later month. Nobody owes more or less for that. */
export const replaceNoteOfWork = step<{ job: Job }>({
  weight: 2,
  draw: (choice, town) => ({ job: choice.one(jobs(town).filter(({ note }) => note)) }),
  says: ({ job }) => `Rita wants another name on the note of ${textOf(job)}, and Ana replaces it.`,
  take: async ({ job }, town) => {
    const { nfse } = await town.call<{ nfse: NfseJson }>("Ana", "GET", `/nfse/${job.note}`);
    const { nfseNova } = await town.call<{ nfseNova: NfseJson }>("Ana", "POST", "/nfse/substituir", {
      nfseIdOriginal: job.note,
      novaNfse: { ...nfse, tomador: { ...nfse.tomador, id: "", nome: "Rita Modas", cpfCnpj: "60746948000112" } },
      codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
      descricaoMotivo: "A cliente pediu outro nome na nota",
    });
    job.note = nfseNova.id;
  },
});

/** One note for two sales; then the second one is not wanted after all. */
export const leaveOutWork = step<{ hours: number; others: number }>({
  weight: 1,
  draw: (choice) => ({ hours: choice.number(1, 7), others: choice.number(1, 7) }),
  says: ({ hours, others }) =>
    `Ana sells Rita ${hours} and ${others} hours of work on one note, replaces it by one of the first alone, and cancels the second.`,
  take: async ({ hours, others }, town) => {
    const sell = async (quantidade: number) => {
      const servicos = [{ servicoId: "hour", quantidade }];
      const pedido: PedidoJson = { tipo: "ped", pessoa: { id: "rita", nome: "Rita" }, servicos };
      return (await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", { pedido })).pedido.id!;
    };
    const job: Job = { id: await sell(hours), customer: "Rita", hours };
    const unwanted = await sell(others);
    const id = await issueNote(town, job, false, [unwanted]);
    const { nfse } = await town.call<{ nfse: NfseJson }>("Ana", "GET", `/nfse/${id}`);
    const { nfseNova } = await town.call<{ nfseNova: NfseJson }>("Ana", "POST", "/nfse/substituir", {
      nfseIdOriginal: id,
      novaNfse: { ...nfse, servicos: nfse.servicos!.slice(0, 1) },
      codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
      descricaoMotivo: "A cliente desistiu de uma parte",
    });
    await town.call("Ana", "POST", `/pedidos/${unwanted}/cancel`, { reason: "Desistiu" });
    jobs(town).push({ ...job, note: nfseNova.id });
    town.paper.owe("Rita", COMPANY, hours * HOUR, "work", jobs(town).at(-1)!);
    town.paper.owe("Rita", COMPANY, -withheldOf(job), TAXES, jobs(town).at(-1)!);
  },
});

/** The first stage is noted at once, and the next one when it is done. */
export const workInStages = step<{ hours: number; next: number; isOnCredit: boolean }>({
  weight: 2,
  draw: (choice) => ({
    hours: choice.number(1, 7),
    next: choice.number(1, 7),
    isOnCredit: choice.one([false, true]),
  }),
  says: ({ hours, next, isOnCredit }) =>
    `Ana sells Rita a work in two stages of ${hours} and ${next} hours, and notes the first one${isOnCredit ? ", which Bruna has put on credit" : ""}.`,
  take: async ({ hours, next, isOnCredit }, town) => {
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: {
        tipo: "ped",
        pessoa: { id: "rita", nome: "Rita" },
        servicos: [hours, next].map((quantidade) => ({ servicoId: "hour", quantidade })),
      },
    });
    const work: StagedWork = { id: pedido.id!, next: next * HOUR };
    stagedWorks(town).push(work);
    town.paper.owe("Rita", COMPANY, (hours + next) * HOUR, "work", work);
    const first = hours * HOUR;
    if (isOnCredit) {
      await town.call("Bruna", "POST", `/pedidos/${work.id}/payments`, {
        payments: [{ formaPagamentoId: "credit", valorPago: first / 100 }],
      });
      town.signed.push({ by: "Bruna", cents: first, sale: work });
    }
    await issueNote(town, work, true);
    town.paper.owe("Rita", COMPANY, -first * ISS, TAXES, work);
    const sale = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${work.id}`);
    work.rest = isOnCredit ? work.next : town.paper.owes("Rita", work);
    town.paper.ask("Rita", "what is left of the work", cents(sale.pedido.divida), work.rest);
  },
});

export const finishWork = step<{ work: StagedWork }>({
  weight: 4,
  draw: (choice, town) => ({ work: choice.one(stagedWorks(town).filter(({ next }) => next)) }),
  says: ({ work }) => `Ana notes the next stage of a work, ${reais(work.next)}, and Rita pays both.`,
  take: async ({ work }, town) => {
    await issueNote(town, work);
    town.paper.owe("Rita", COMPANY, -work.next * ISS, TAXES, work);
    const asked = work.rest! - work.next * ISS;
    work.next = 0;
    await town.call("Ana", "POST", `/pedidos/${work.id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: asked / 100 }],
    });
    town.paper.pay("Rita", "bank", asked, "Ana", work);
  },
});

/** Who had an accident pays a part himself; the note names his insurer, which keeps the ISS of all of it and pays the rest. */
export const insuredWork = step<{ hours: number; own: number }>({
  weight: 2,
  draw: (choice) => ({ hours: choice.number(3, 7), own: choice.number(1, 2) }),
  says: ({ hours, own }) =>
    `Ana sells Joana ${hours} hours of work. Otto gets the note and pays all but ${own} of them, and she pays these.`,
  take: async ({ hours, own }, town) => {
    const { pedido: sale } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: {
        tipo: "ped",
        pessoa: { id: "joana", nome: "Joana" },
        servicos: [{ servicoId: "hour", quantidade: hours }],
      },
    });
    const deal = { id: sale.id!, customer: "Otto" };
    const part = (hours - own) * HOUR;
    const id = `insurer${deal.id}`;
    await town.call("Bruna", "POST", `/pedidos/${deal.id}/payments`, {
      payments: [{ id, formaPagamentoId: "credit", valorPago: part / 100 }],
    });
    town.signed.push({ by: "Bruna", cents: part, sale: deal });
    const [title] = await openTitles(town, { tipo: "rec", origemId: `${id}-1` });
    await town.call("Ana", "PUT", `/contas/${title!.id}`, {
      contas: { id: title!.id, pessoaId: "otto" },
      updateMask: { paths: ["pessoaId"] },
    });
    await issueNote(town, deal, false, [], { id: "otto", nome: "Otto", cpfCnpj: customers.Otto.cpfCnpj });
    town.paper.owe("Joana", COMPANY, own * HOUR, "work", deal);
    town.paper.owe("Otto", COMPANY, part, "work", deal);
    town.paper.owe("Otto", COMPANY, -hours * HOUR * ISS, TAXES, deal);
    const { contas } = await town.call<{ contas: ContasJson }>("Ana", "GET", `/contas/${title!.id}`);
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${deal.id}`);
    const asked = [cents(contas.divida), cents(pedido.divida)] as const;
    town.paper.ask("Otto", "his part of the work", asked[0], town.paper.owes("Otto", deal));
    town.paper.ask("Joana", "“Receber” of her part", asked[1], town.paper.owes("Joana", deal));
    await town.call("Ana", "POST", "/contas/add-pagamento", {
      id: title!.id,
      tipo: "rec",
      pagamento: { formaPagamentoId: "pix", valor: contas.divida },
    });
    await town.call("Ana", "POST", `/pedidos/${deal.id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: pedido.divida }],
    });
    town.paper.pay("Otto", "bank", asked[0], "office", deal);
    town.paper.pay("Joana", "bank", asked[1], "Ana", deal);
  },
});
