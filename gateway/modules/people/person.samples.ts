/** Samples of people and companies, with generated names, valid documents and existing places. */
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { PersonSchema, type AddressJson, type ContactJson, type PersonJson } from "#schema/person/person_pb.js";
import { TagSchema } from "#schema/tag/tag_pb.js";
import { cnpjDigit, cpfDigit } from "../../../src/core/format/text.ts";
import { joinTags, type PersonRole } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";
import { fold } from "../../core/filter.ts";
import { places, type Place } from "../../core/samples/places.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import { sampleRegistration } from "../../core/samples/registrations.ts";
import type { Sample } from "../../core/samples/samples.ts";

/**
 * The constructor of People reads groups and tags, so these samples have to exist first. Without
 * them, people would be stored with no group and no free tag.
 */
export const after = ["grupoPessoa", "tag"];

/**
 * A line end separates entries just as a semicolon does, so the last name of a line needs none.
 * Trimming first prevents empty names at both ends, and spaces within a name such as Ana Clara
 * stay.
 */
const split = (text: string) => text.trim().split(/\s*[;\n]\s*/);

const firstNames = split(`
  Adriana; Alice; Aline; Amanda; Ana Clara; Ana Luísa; Antônio; Arthur; Beatriz; Benedito; Bernardo; Bianca; Bruna; Caio
  Carla; Carlos Eduardo; Cecília; Clara; Cláudia; Cristiano; Daniel; Débora; Diego; Eduardo; Elaine; Emanuel; Fabiana
  Felipe; Fernanda; Flávio; Gabriela; Geraldo; Giovana; Guilherme; Heitor; Henrique; Igor; Ingrid; Isabela; Ivone; Joana
  João Pedro; Joaquim; José Carlos; Júlia; Juliana; Karina; Larissa; Leandro; Letícia; Lívia; Lorena; Lucas; Luciana
  Luiz Fernando; Marcelo; Márcia; Marcos Vinícius; Maria Clara; Mariana; Mateus; Melissa; Murilo; Natália; Nelson; Otávio
  Patrícia; Paulo; Priscila; Rafael; Raquel; Renato; Ricardo; Rita; Rodrigo; Rosângela; Samuel; Sandra; Sérgio; Simone
  Sofia; Tatiana; Thiago; Valéria; Vanessa; Vera Lúcia; Vicente; Vinícius; Vitória; Wagner; Yasmin
`);
const surnames = split(`
  Abreu; Aguiar; Almeida; Alves; Amaral; Andrade; Araújo; Assis; Azevedo; Barbosa; Barros; Batista; Borges; Braga; Brandão
  Brito; Campos; Cardoso; Carvalho; Castro; Coelho; Corrêa; Costa; Coutinho; Cunha; Dias; Drummond; Duarte; Esteves; Faria
  Fernandes; Ferreira; Figueiredo; Fonseca; Freitas; Garcia; Gomes; Gonçalves; Guimarães; Lacerda; Leite; Lima; Lopes
  Macedo; Machado; Magalhães; Marques; Martins; Medeiros; Melo; Mendes; Miranda; Monteiro; Moraes; Moreira; Moura
  Nascimento; Neves; Nogueira; Oliveira; Pacheco; Paiva; Peixoto; Pereira; Pimenta; Pinheiro; Pinto; Pires; Prado; Queiroz
  Ramos; Rezende; Ribeiro; Rocha; Rodrigues; Sales; Sampaio; Santana; Santos; Silva; Silveira; Siqueira; Soares; Souza
  Tavares; Teixeira; Toledo; Torres; Vasconcelos; Vaz; Vieira; Xavier
`);

/** Kind of business, its name in the company's full name, and the customer group. */
type Trade = [name: string, business: string, group?: string];
/**
 * The third member must equal the name of a stored group, or the company gets no group. "Revenda"
 * also marks it as a reseller.
 */
const clientTrades: Trade[] = [
  ["Restaurante", "Restaurante e Eventos", "Bares e restaurantes"],
  ["Bar", "Bar e Lanchonete", "Bares e restaurantes"],
  ["Cantina", "Alimentação", "Bares e restaurantes"],
  ["Padaria", "Panificação e Confeitaria", "Revenda"],
  ["Mercearia", "Comércio de Alimentos", "Revenda"],
  ["Empório", "Comércio de Produtos Regionais", "Revenda"],
  ["Pousada", "Hospedagem e Turismo", "Hotéis e pousadas"],
  ["Hotel", "Hotelaria", "Hotéis e pousadas"],
  ["Escritório", "Contabilidade e Assessoria", "Empresas e escritórios"],
  ["Clínica", "Serviços Médicos", "Empresas e escritórios"],
];
/**
 * Suppliers have no third member, so company() falls back to an empty group name, which adds no
 * group.
 */
const supplierTrades: Trade[] = [
  ["Laticínios", "Indústria de Laticínios"],
  ["Torrefação", "Torrefação e Comércio de Café"],
  ["Queijaria", "Produção de Queijos Artesanais"],
  ["Distribuidora", "Distribuição de Alimentos e Bebidas"],
  ["Apiário", "Produção e Comércio de Mel"],
  ["Embalagens", "Indústria de Embalagens"],
  ["Vinícola", "Vinhos e Espumantes"],
  ["Hortifrúti", "Comércio de Frutas e Verduras"],
  ["Doces", "Fábrica de Doces e Compotas"],
];
const carrierTrades: Trade[] = [
  ["Transportes", "Transportes Rodoviários"],
  ["Expresso", "Encomendas e Logística"],
  ["Rápido", "Transporte de Cargas"],
];
/**
 * Trade and business name together must give far more combinations than companies are made, since
 * newName repeats until it finds a free one. The 3 carrier trades with these 46 names give 138,
 * for 8 carriers.
 */
const businessNames = split(`
  Alvorada; Bela Vista; Boa Esperança; Bom Jardim; Caminho Novo; Campo Alegre; Cerrado; Chafariz; Dona Zica; Estrada Real
  Flor do Campo; Fonte Limpa; Girassol; Horizonte; Ipê Amarelo; Jatobá; Ladeira; Mangabeiras; Mantiqueira; Mata Verde
  Mirante; Montanha Azul; Morro Alto; Nova Aurora; Ouro Fino; Pedra Branca; Pedra Grande; Planalto; Ponte Nova; Primavera
  Quatro Estações; Recanto; Ribeirão; Rio Manso; Santa Clara; Santo Antônio; São Bento; São Geraldo; Serra Alta; Sete Lagoas
  Sol Nascente; Tia Nena; Três Marias; Vale Verde; Varanda; Vila Rica
`);

/** Area codes of a state's cities; cities with another code are listed by name. */
const areaCodes: Record<string, string> = {
  SP: "11",
  RJ: "21",
  ES: "27",
  MG: "31",
  PR: "41",
  SC: "48",
  RS: "51",
  DF: "61",
  GO: "62",
  MT: "65",
  MS: "67",
  BA: "71",
  PE: "81",
  CE: "85",
  RN: "84",
  PA: "91",
  AM: "92",
  Campinas: "19",
  Santos: "13",
  "Ribeirão Preto": "16",
  Uberlândia: "34",
  "Juiz de Fora": "32",
  Londrina: "43",
  Joinville: "47",
  "Caxias do Sul": "54",
};

/**
 * Most people are drawn from here, so places must keep some entries of this state.
 */
const nearby = places.filter(({ uf }) => uf === "MG");

/**
 * Makes and stores the sample people. The methods individual and company save a record at once and
 * return it as stored, while client, habits, vehicles and license only return members to pass to
 * them as further. All share one sequence of random numbers, so adding, removing or reordering a
 * draw changes whatever is made after it.
 */
class People {
  private readonly context: Context;
  private readonly dice: Dice;
  /**
   * Ids of the customer groups by their names.
   */
  private readonly groups: Map<string, string>;
  private readonly tags: { value: string; color: string }[];
  /** Separate random numbers, so that tags do not influence the other data. */
  private readonly labels: Dice;
  /**
   * Names given so far, shared by individuals and companies.
   */
  private readonly taken = new Set<string>();
  private code = 1000;

  constructor(context: Context, dice: Dice) {
    this.context = context;
    this.dice = dice;
    // The seed differs from that of the main dice but is just as fixed for an organization, so its
    // tags come out the same each time.
    this.labels = makeDice(`${context.orgId} tags`);
    this.groups = new Map(
      context
        .records(GrupoPessoaSchema)
        .list()
        .map(({ id, nome }) => [nome!, id!]),
    );
    const tags = context.records(TagSchema).list({ conditions: [{ fieldName: "type", value: "PERSON" }] });
    this.tags = tags.filter((tag) => !tag.inactive).map(({ name, color }) => ({ value: name!, color: color! }));
  }

  /**
   * Members of person come last and therefore win over the status, code and tags set here. The
   * record is written directly and not through PersonService, so callers pass it in its stored
   * form, such as documents without punctuation.
   */
  private save(person: PersonJson, roles: PersonRole[]): PersonJson {
    // The chance is drawn before looking at the tags, so the main dice advance equally whether or
    // not there are any. Which tag it is comes from the separate dice.
    const free = this.dice.chance(0.2) && this.tags.length ? [this.labels.pick(this.tags)] : [];
    const status = this.dice.chance(0.04) ? "PERSON_STATUS_INACTIVE" : "PERSON_STATUS_ACTIVE";
    // The code is raised before use, so the first person gets 1001.
    return this.context
      .records(PersonSchema)
      .create({ status, codigo: String(++this.code), tags: joinTags(roles, free), ...person });
  }

  /** Makes a name that is not taken yet. */
  private newName(make: () => string): string {
    // Each name already taken costs further random numbers, and the loop ends only when make
    // returns a new one.
    let name = make();
    while (this.taken.has(name)) name = make();
    this.taken.add(name);
    return name;
  }

  /**
   * An unknown or empty name gives an empty object, which callers can spread without effect.
   */
  private group(nome: string): Pick<PersonJson, "grupoId" | "grupoNome"> {
    const grupoId = this.groups.get(nome);
    return grupoId ? { grupoId, grupoNome: nome } : {};
  }

  /**
   * The index becomes the row's id, so a second address of the same person needs another one.
   */
  private address(place: Place, types: string[], index = 1): AddressJson {
    const { cep, logradouro, bairro, localidade, uf, ibge } = place;
    // Rooms run from 101 to 1801: a draw of 3 gives "Sala 301".
    const complement = this.dice.chance(0.25) ? `Sala ${this.dice.between(1, 18) * 100 + 1}` : "";
    return {
      id: String(index),
      types,
      zipCode: cep.replace("-", ""),
      address: logradouro,
      number: String(this.dice.between(10, 2400)),
      complement,
      neighborhood: bairro,
      city: localidade,
      cityCode: ibge,
      state: uf,
    };
  }

  private phone({ uf, localidade }: Place, isMobile: boolean): string {
    // The city goes before its state: Campinas gets 19, and a city of SP that is not listed gets
    // 11. A state added to the places needs an entry in areaCodes.
    const area = areaCodes[localidade] ?? areaCodes[uf];
    // With the area code, a mobile number has 11 digits (2 + 1 + 1 + 7) and a landline 10 (2 + 1 +
    // 7).
    return area + (isMobile ? `9${this.dice.digits(1, 7, 9)}${this.dice.digits(7)}` : `3${this.dice.digits(7)}`);
  }

  /**
   * Members of further are spread last and replace those made here.
   */
  individual(roles: PersonRole[], further: PersonJson = {}): PersonJson {
    const { dice } = this;
    const name = this.newName(() => `${dice.pick(firstNames)} ${dice.pick(surnames)} ${dice.pick(surnames)}`);
    const cpf = dice.digits(9);
    const place = dice.pick(dice.chance(0.9) ? nearby : places);
    const words = fold(name).split(" ");
    // Only the first and last words count: Ana Clara Dias Melo keeps Ana and Melo. Two people can
    // therefore share an address; only full names are unique.
    const email = dice.chance(0.75) ? `${words[0]}.${words.at(-1)}@correio.example` : "";
    const contact: ContactJson = {
      id: "1",
      name,
      email,
      phone: this.phone(place, true),
      byWhatsApp: dice.chance(0.8),
      byEmail: email !== "",
    };
    // Only a contact with an address can be confirmed. The date lies 1 to 400 days before the
    // current time, so unlike the drawn values it moves with the day on which the samples are
    // made.
    if (email && dice.chance(0.15))
      contact.emailVerifiedAt = new Date(Date.now() - dice.between(1, 400) * 86_400_000).toISOString();
    return this.save(
      {
        name,
        cpfCnpj: withDigits(cpf, cpfDigit),
        ident: dice.chance(0.4) ? `MG${dice.digits(8)}` : "",
        address: dice.chance(0.9) ? [{ ...this.address(place, ["Principal"]), complement: "" }] : [],
        contacts: [contact],
        ...further,
      },
      roles,
    );
  }

  /**
   * The trade's name leads the short name, and its business goes into the full name. Only the
   * short one is checked for being taken.
   */
  company(roles: PersonRole[], trades: Trade[], further: PersonJson = {}): PersonJson {
    const { dice } = this;
    const [trade, business, group = ""] = dice.pick(trades);
    const name2 = this.newName(() => `${trade} ${dice.pick(businessNames)}`);
    // Takes the trade off again: "Padaria Vila Rica" becomes "Vila Rica Panificação e Confeitaria
    // Ltda".
    const name = `${name2.replace(`${trade} `, "")} ${business} ${dice.chance(0.92) ? "Ltda" : "S.A."}`;
    // The second choice, places, contains the nearby ones too, so the real share of nearby
    // companies is above 85% for customers and 50% for others.
    const place = dice.pick(dice.chance(roles.includes("customer") ? 0.85 : 0.5) ? nearby : places);
    const isFree = dice.chance(0.2);
    // A company exempt from registration has an empty one, and ident, identFree and ies below all
    // follow from this pair. The number is made for the state of the main address.
    const ie = isFree ? "" : sampleRegistration(place.uf, (length) => dice.digits(length));
    // After folding, spaces and other characters that are not ASCII letters, digits or underscores
    // are dropped, so the short name becomes a single word.
    const domain = `${fold(name2).replace(/\W/g, "")}.example`;
    const person = dice.pick(firstNames);
    const contacts: ContactJson[] = [
      { id: "1", name: person, email: `contato@${domain}`, phone: this.phone(place, false), byEmail: true },
    ];
    if (dice.chance(0.4)) {
      const billing = { id: "2", name: "Financeiro", email: `financeiro@${domain}`, phone: this.phone(place, true) };
      contacts.push({ ...billing, byWhatsApp: true, byEmail: true, receivesBilling: true });
    }
    const address = [this.address(place, ["Principal", "Cobrança"])];
    // The delivery address gets id 2, next to 1 of the main one.
    if (dice.chance(0.15)) address.push(this.address(dice.pick(nearby), ["Entrega"], 2));
    return this.save(
      {
        name,
        name2,
        cpfCnpj: withDigits(`${dice.digits(8)}0001`, cnpjDigit),
        ident: ie,
        identFree: isFree,
        ies: ie ? { [place.uf]: ie } : {},
        resale: group === "Revenda",
        address,
        contacts,
        ...this.group(group),
        ...further,
      },
      roles,
    );
  }

  /** Data of a customer: his seller and, for some, a credit limit. */
  client(sellers: PersonJson[], credit: number): PersonJson {
    const { dice } = this;
    // Without sellers nothing is picked, and about one customer in five has none anyway.
    const seller = sellers.length && dice.chance(0.8) ? dice.pick(sellers) : undefined;
    // Limits are multiples of 250, from 500 to 10000; 0 stands for no credit.
    const limiteCredito = dice.chance(credit) ? dice.between(2, 40) * 250 : 0;
    // Always use the same number of random values, or all following people would change.
    if (limiteCredito && dice.chance(0.6)) dice.between(5, 95);
    return {
      cliente: {
        vendedorId: seller?.id,
        vendedorNome: seller?.name,
        limiteCredito,
      },
    };
  }

  habits(): PersonJson {
    const { dice } = this;
    // Days stop at 28, which every month has. Building the date in UTC keeps toISOString below
    // from shifting it to a neighbouring day.
    const day = new Date(Date.UTC(dice.between(1950, 2005), dice.between(0, 11), dice.between(1, 28)));
    const habits: Record<string, string> = {};
    if (dice.chance(0.5)) habits.aniversario = day.toISOString().slice(0, 10);
    if (dice.chance(0.4))
      habits.como_conheceu = dice.pick(["Indicação", "Instagram", "Passou em frente", "Feira", "Site"]);
    // Custom fields hold text, so the answer is stored as "true" or "false".
    if (dice.chance(0.3)) habits.aceita_substituicao = String(dice.chance(0.7));
    return { customFields: habits, ...this.group(dice.chance(0.9) ? "Consumidor final" : "Funcionários") };
  }

  vehicles(): PersonJson {
    const { dice } = this;
    const letters = () => Array.from({ length: 3 }, () => dice.pick([..."ABCDEFGHJKLMNPQRSTUVWXYZ"])).join("");
    // Gives plates such as ABC1D23, whose second letter block is a single letter from A to J.
    const plate = () => `${letters()}${dice.digits(1)}${dice.pick([..."ABCDEFGHIJ"])}${dice.digits(2)}`;
    const vehicles = Array.from({ length: dice.between(1, 4) }, () => ({
      plate: plate(),
      uf: "MG",
      rntc: dice.digits(8),
    }));
    return { carrier: { services: [dice.pick(["Entrega no dia", "Carga fracionada", "Carga fechada"])], vehicles } };
  }

  license(): PersonJson {
    const { dice } = this;
    // Noon in UTC keeps the same calendar day in time zones a few hours away.
    const day = (year: number) => new Date(Date.UTC(year, dice.between(0, 11), dice.between(1, 28), 12)).toISOString();
    const thisYear = new Date().getFullYear();
    // Expiration may fall in the current year, even on a day already past. Birth years give
    // drivers who turn 24 to 60 this year.
    return {
      driver: {
        licenseNumber: dice.digits(11),
        licenseExpiration: day(thisYear + dice.between(0, 8)),
        birthDate: day(thisYear - dice.between(24, 60)),
      },
    };
  }
}

/**
 * The second check digit is computed over the prefix with the first one already added. A CPF thus
 * grows from 9 to 10 to 11 digits, and a CNPJ from 12 to 14.
 */
const withDigits = (prefix: string, digit: (prefix: string) => string): string => {
  const first = prefix + digit(prefix);
  return first + digit(first);
};

const times = <T>(count: number, make: (index: number) => T): T[] =>
  Array.from({ length: count }, (_, index) => make(index));

/**
 * Sellers are made first because customers refer to them by id and name. A full set has 440
 * people, coded 1001 to 1440, and a small one 18. Changing the order or a count gives later people
 * other data.
 */
const sample: Sample = (context, size) => {
  const people = new People(context, makeDice(context.orgId));
  const isFull = size === "full";
  // Indexes 0, 3 and 6 get commission 5 and a maximum discount of 10; the others get 3 and 5.
  const sellers = times(isFull ? 9 : 1, (index) =>
    people.individual(["salesman"], {
      vendedor: {
        comissao: index % 3 ? 3 : 5,
        limiteVariacaoPrecoMin: 5,
        limiteVariacaoPrecoMax: 20,
        descontoMaximo: index % 3 ? 5 : 10,
      },
    }),
  );
  times(isFull ? 8 : 1, () => people.company(["transporter"], carrierTrades, people.vehicles()));
  times(isFull ? 7 : 1, () => people.individual(["driver"], people.license()));
  times(isFull ? 46 : 2, () => people.company(["vendor"], supplierTrades));
  // Companies that both buy and sell, made only in the full set.
  times(isFull ? 9 : 0, () => people.company(["customer", "vendor"], supplierTrades, people.client(sellers, 0.5)));
  times(isFull ? 105 : 4, () => people.company(["customer"], clientTrades, people.client(sellers, 0.7)));
  times(isFull ? 236 : 8, (index) => {
    // Every twelfth customer, from index 5 on, has a dependent: 20 of 236 in the full set and 1 of
    // 8 in the small one. The child is stored first, without a role, because the customer's record
    // needs its id.
    const child = index % 12 === 5 ? people.individual([]) : undefined;
    const dependents = child ? [{ id: "1", personId: child.id, personName: child.name }] : [];
    people.individual(["customer"], { ...people.client(sellers, 0.15), ...people.habits(), dependents });
  });
};
export default sample;
