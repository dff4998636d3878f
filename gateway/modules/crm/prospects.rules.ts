/** Prospecting: 500 made-up companies, and a simulated source of contacts. */
import { ProspectService, type ProspectJson } from "#schema/crm_prospect/crm_prospect_pb.js";
import { cnpjDigit, onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { rule } from "../../core/rules.ts";
import { makeDice } from "../../core/samples/dice.ts";
import { places } from "../../core/samples/places.ts";
import { seal } from "../../core/vault.ts";
import { dealForLead, takeLead } from "./shared/leads.ts";

const { method } = ProspectService;
const COUNT = 500;
/**
 * Limits the rows of one answer; `total` still tells how many were found.
 */
const MOST_SHOWN = 100;
/**
 * Type name under which the store keeps the connected source: one record per organisation, with
 * the fixed id "source".
 */
const SOURCE = "crm.ContactSource";

/**
 * Name, CNAE code and description of each trade. `as const` keeps the rows as tuples, so that they
 * can be destructured by position.
 */
const trades = [
  ["Padaria", "1091102", "Fabricação de produtos de padaria"],
  ["Mercado", "4712100", "Comércio varejista de alimentos"],
  ["Restaurante", "5611201", "Restaurantes e similares"],
  ["Clínica", "8630503", "Atividade médica ambulatorial"],
  ["Escola", "8513900", "Ensino fundamental"],
  ["Construtora", "4120400", "Construção de edifícios"],
  ["Hotel", "5510801", "Hotéis"],
  ["Oficina", "4520001", "Manutenção de veículos"],
  ["Contabilidade", "6920601", "Atividades de contabilidade"],
  ["Confecção", "1412601", "Confecção de peças do vestuário"],
] as const;
const words = [
  "Aurora",
  "Boa Vista",
  "Cedro",
  "Estrela",
  "Horizonte",
  "Ipê",
  "Jacarandá",
  "Lagoa",
  "Monte Claro",
  "Novo Rumo",
  "Ouro Preto",
  "Primavera",
  "Riacho",
  "Santa Clara",
  "Três Irmãos",
  "União",
  "Vale Verde",
];
const first = [
  "Adriana",
  "Bruno",
  "Camila",
  "Daniel",
  "Elisa",
  "Fábio",
  "Gisele",
  "Hugo",
  "Isadora",
  "Jonas",
  "Kátia",
  "Lúcio",
  "Marina",
  "Nilson",
  "Olívia",
  "Paulo",
  "Renata",
  "Sílvio",
  "Teresa",
  "Vítor",
];
const last = [
  "Abreu",
  "Barros",
  "Cardoso",
  "Dutra",
  "Esteves",
  "Farias",
  "Gouveia",
  "Leal",
  "Matos",
  "Nunes",
  "Peçanha",
  "Quintão",
  "Rangel",
  "Sampaio",
  "Toledo",
  "Vidal",
];
/**
 * Given out by position, so the first person of every company is "Sócio". A company has up to four
 * people, and the list must be as long as that.
 */
const roles = ["Sócio", "Compras", "Financeiro", "Gerente"];
const sizes = ["MEI", "ME", "EPP", "DEMAIS"];

/**
 * Drops everything but the letters a to z, digits and spaces included. That is why the domain
 * appends the company's number again: without it, two companies with the same trade and word would
 * share a domain.
 */
const slug = (text: string) => fold(text).replaceAll(/[^a-z]/g, "");

/**
 * Filled by the first call and kept for the life of the process, so search and reveal work on the
 * same companies.
 */
let made: ProspectJson[] | undefined;
function companies(): ProspectJson[] {
  if (made) return made;
  // The dice are drawn in a fixed order; an additional draw anywhere in the loop would shift the
  // values of what follows.
  const dice = makeDice("prospects");
  made = Array.from({ length: COUNT }, (_, place): ProspectJson => {
    const [trade, cnae, cnaeDescription] = dice.pick(trades);
    const tradeName = `${trade} ${dice.pick(words)} ${place + 1}`;
    const base = `${dice.digits(8, 1)}0001`;
    // Eight digits and "0001" make 12. The first check digit is computed over these 12, the second
    // over the 13 that result, which gives the 14 digits of a CNPJ.
    const one = base + cnpjDigit(base);
    const address = dice.pick(places);
    const people = Array.from({ length: dice.between(1, 4) }, (_unused, index) => ({
      id: `${place}-${index}`,
      name: `${dice.pick(first)} ${dice.pick(last)}`,
      role: roles[index],
    }));
    return {
      id: `prospect-${place + 1}`,
      companyName: `${tradeName} Ltda`,
      tradeName,
      cnpj: one + cnpjDigit(one),
      cnae,
      cnaeDescription,
      city: address.localidade,
      state: address.uf,
      porte: dice.pick(sizes),
      domain: `${slug(tradeName)}${place + 1}.example`,
      name: people[0].name,
      people,
    };
  });
  return made;
}

rule(method.search, ({ name = "", cnpj = "", cnae = "", state = "", porte = "" }) => {
  // The filters are cleaned before they are tested, so a name of mere spaces counts as no filter.
  const wanted = {
    name: fold(name.trim()),
    cnpj: onlyCpfCnpj(cnpj),
    cnae: onlyNumber(cnae),
    state: state.trim().toUpperCase(),
    porte: porte.trim().toUpperCase(),
  };
  if (!Object.values(wanted).some(Boolean))
    throw invalid("Preencha ao menos um filtro (nome, CNPJ, CNAE, estado ou porte) para buscar.");
  // Every filter that is given must match. Empty CNPJ and CNAE need no test of their own, since
  // every text starts with the empty one; both match by prefix, so "47" finds the code 4712100.
  const found = companies().filter(
    (company) =>
      (!wanted.name || fold(`${company.companyName} ${company.tradeName}`).includes(wanted.name)) &&
      company.cnpj!.startsWith(wanted.cnpj) &&
      company.cnae!.startsWith(wanted.cnae) &&
      (!wanted.state || company.state === wanted.state) &&
      (!wanted.porte || company.porte === wanted.porte),
  );
  // With 130 matches the answer holds 100 rows and a total of 130.
  return { prospects: found.slice(0, MOST_SHOWN), total: found.length };
});

/**
 * The stored record also holds the sealed key; the type names the account alone, which is all that
 * callers here read.
 */
const sourceOf = ({ store, orgId }: Context) =>
  store.get(SOURCE, orgId, "source")?.data as { account: string } | undefined;

rule(method.getSource, (_request, context) => ({
  connected: Boolean(sourceOf(context)),
  account: sourceOf(context)?.account,
}));

rule(method.connectSource, ({ account = "", key = "" }, context) => {
  const { store, orgId } = context;
  // A blank key means disconnect: the record is removed if there is one, and the answer is the
  // same either way.
  if (!key.trim()) {
    if (sourceOf(context)) store.remove(SOURCE, orgId, "source");
    return { connected: false, account: "" };
  }
  // The fixed id makes a new connection replace the former one. The key is sealed before it
  // reaches the store, and no answer gives it back.
  store.put(SOURCE, orgId, {
    id: "source",
    data: { account: account.trim() || "Conta principal", key: seal(store, "prospects", key.trim()) },
  });
  return { connected: true, account: account.trim() || "Conta principal" };
});

/** Looks up a person's contact data; the simulated source knows two of three. */
rule(method.revealPerson, ({ name = "", companyName = "", companyDomain = "" }, context) => {
  if (!sourceOf(context))
    throw new Refusal(
      409,
      "SOURCE_MISSING",
      'Conecte a fonte de contatos na aba "Fontes de dados" para revelar e-mails e telefones.',
    );
  // The names must match exactly. The domain is compared only if the request has one.
  const company = companies().find(
    (entry) =>
      entry.companyName === companyName ||
      entry.tradeName === companyName ||
      (companyDomain && entry.domain === companyDomain),
  );
  const person = company?.people?.find((entry) => entry.name === name);
  // The seed is made of person and company, so asking again about the same person gives the same
  // result instead of another chance.
  const dice = makeDice(`${name}${company?.cnpj}`);
  // An unknown person and an unlucky throw look the same to the caller: an empty answer, not an
  // error.
  if (!person || !dice.chance(2 / 3)) return {};
  // The telephone has 11 digits: two of area code, a 9 and eight more.
  return {
    person: {
      ...person,
      email: `${slug(name)}@${company!.domain}`,
      phone: `${dice.pick(["11", "21", "31", "41", "51"])}9${dice.digits(8)}`,
    },
  };
});

const MOST_SAVED = 200;

/** Saves companies as leads, each by itself: failures are reported, and a retry makes no duplicates. */
rule(
  method.saveAsLeads,
  ({ prospects = [], createDeal, pipelineId, stageId, expectedValue, responsibleId, responsibleName }, context) => {
    // Too long a list is refused as a whole, before any row is saved.
    if (prospects.length > MOST_SAVED) throw invalid(`Salve até ${MOST_SAVED} empresas de cada vez.`, "prospects");
    const answer = {
      savedCount: 0,
      skippedCount: 0,
      dealsCreatedCount: 0,
      errors: [] as { id?: string; name?: string; message: string }[],
    };
    for (const { id, name = "", companyName, cnpj, email, phone, cnaeDescription, city, state, people } of prospects) {
      try {
        // Each row has a transaction of its own. If the deal fails, the person just added is
        // undone with it, while the rows saved before stay.
        context.transaction(() => {
          // Gives a text such as "Hotéis · Recife/PE"; a part that is missing leaves no separator
          // behind.
          const notes = [cnaeDescription, city && `${city}/${state}`].filter(Boolean).join(" · ");
          const lead = { name, companyName, document: cnpj, email, phone, notes, people };
          const { person, isNew } = takeLead(context, lead, { mayAdd: true });
          // Stays falsy if no deal was asked for, or if `dealForLead` reports none made, as for a
          // person whose deal is open already.
          const hasDeal =
            createDeal &&
            dealForLead(context, person, {
              pipelineId,
              stageId,
              amount: expectedValue,
              responsibleId,
              responsibleName,
              title: companyName || name,
            });
          // The counters change only after person and deal have succeeded, so a failed row appears
          // in `errors` alone.
          if (isNew) answer.savedCount++;
          else answer.skippedCount++;
          if (hasDeal) answer.dealsCreatedCount++;
        });
      } catch (failure) {
        // Only refusals belong to the row and are reported with its id and name. Any other failure
        // is passed on and ends the request.
        if (!(failure instanceof Refusal)) throw failure;
        answer.errors.push({ id, name: companyName || name, message: failure.message });
      }
    }
    return answer;
  },
);
