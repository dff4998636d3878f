/*
 * Drives the people API through its routes and checks what comes back: roles and search, unique
 * documents, concurrent edits, contact verification, renamed tags and groups, CSV import and
 * export, and custom fields. The bare imports are there for their effects when loaded, and the
 * route finder is fetched after them. Before each test a new company is made, and it is closed
 * afterwards, so a test builds its own records and may count the whole list. Requests mostly run
 * through small helpers that act as the administrator and unwrap the answer; tests about other
 * users call with that user's context, and a few read or write records directly. Refusals are
 * checked by a part of the Portuguese message that a user gets.
 */
import "../../core/zone.ts";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import { CidadeSchema } from "#schema/endereco/cidade/cidade_pb.js";
import type { FacetsResponseJson } from "#schema/filter/filter_pb.js";
import type { GrupoPessoaJson } from "#schema/grupopessoa/grupopessoa_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type {
  ContactJson,
  ExportPersonsResponseJson,
  ImportResponseJson,
  PersonJson,
} from "#schema/person/person_pb.js";
import { ProductionCostSchema } from "#schema/productioncost/productioncost_pb.js";
import { ReadjustmentPlanSchema } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import type { TagJson } from "#schema/tag/tag_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { joinTags } from "../../../src/modules/people/shared/roles.ts";
import { resolveIe } from "../../../src/modules/people/shared/stateRegistration.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeTestCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import "../customFields/customFields.rules.ts";
import "../../core/history.rules.ts";
import "../../core/savedFilters.rules.ts";
import { putRight } from "./shared/corrections.ts";
import "../tags/tags.rules.ts";
import "./grupoPessoa.rules.ts";
import "./person.rules.ts";
import "./personFiles.rules.ts";

/**
 * Static imports are evaluated before the body of a module, so this dynamic import runs after
 * every bare import above has done its work. Turned into a static import, it would run in the
 * order of the import list instead.
 */
const { findRoute } = await import("../../core/routes.ts");
let loja: TestCompanies;

// A new company for each test keeps records from leaking between them. Many expectations compare
// the complete list of people, so one leftover person would break them.
beforeEach(() => {
  loja = makeTestCompanies([{ id: "loja", name: "Loja do Centro Ltda", orgCodinome: "Loja do Centro" }], findRoute);
});
afterEach(() => loja.close());

/**
 * Acts as the administrator. The context is made anew with each call; tests that need another user
 * go to loja.call themselves.
 */
const call = <T>(verb: string, path: string, body: object = {}) =>
  loja.call<T>(loja.as("loja.admin"), verb, path, body);
const create = async (person: PersonJson) =>
  (await call<{ person: PersonJson }>("POST", "/pessoas", { person })).person;
/**
 * Sends the whole person and no updateMask, unlike the save helpers further down, which name the
 * paths that they mean to change.
 */
const update = async (person: PersonJson) =>
  (await call<{ person: PersonJson }>("PUT", "/pessoas", { id: person.id, person })).person;
/**
 * With the default empty request it returns everybody, which several tests rely on to show that
 * nobody was doubled.
 */
const list = async (request: object = {}) =>
  (await call<{ personList: PersonJson[] }>("POST", "/pessoas/list", request)).personList;
const names = async (request: object) => (await list(request)).map(({ name }) => name);

it("lists the people of a role, and finds them by document, phone and e-mail as people write them", async () => {
  const contacts = [{ phone: "31998765432", email: "compras@ipe.example" }];
  await create({
    name: "Ipê Ltda",
    cpfCnpj: "12.ABC.345/01DE-35",
    contacts,
    tags: joinTags(["customer", "vendor"], []),
  });
  await create({ name: "Bia", tags: joinTags(["customer"], []) });
  expect(await names({ type: "vendor" })).toEqual(["Ipê Ltda"]);
  // Each spelling has to lead to the same stored record: a document in lower case, a masked phone,
  // the phone without its area code (998765432 is the end of 31998765432), and the beginning of an
  // e-mail address.
  for (const main of ["12.abc.345/01de-35", "(31) 99876-5432", "99876-5432", "compras@ipe"])
    expect(await names({ filter: { main } })).toEqual(["Ipê Ltda"]);
});

it("keeps one record for each document, and none with a wrong one", async () => {
  const ana = await create({ name: "Ana", cpfCnpj: "123.456.789-09" });
  // The mask makes no difference: 123.456.789-09 and 12345678909 are one document, and the message
  // names the person who holds it.
  await expect(create({ name: "Ana de novo", cpfCnpj: "12345678909" })).rejects.toThrow("já está no cadastro de Ana");
  // For 123456789 the check digits of a CPF come out as 09, so an ending of 00 is refused before
  // any question of duplicates.
  await expect(create({ name: "Bia", cpfCnpj: "12345678900" })).rejects.toThrow("não é válido");
  // Saving a person with her own document must not count as a duplicate of herself. The answer
  // also shows that the document is kept as bare digits.
  expect(await update({ ...ana, name: "Ana Lima" })).toMatchObject({ name: "Ana Lima", cpfCnpj: "12345678909" });
});

it("brings nobody back whose document is in another record by now", async () => {
  const cpfCnpj = "12345678909";
  const ana = await create({ name: "Ana", cpfCnpj });
  await call("DELETE", `/pessoas/${ana.id}`);
  const again = await create({ name: "Ana Lima", cpfCnpj });
  // A function and not a promise, because the same request is made twice: it has to fail while the
  // other record holds the document, and to succeed once that one is deleted.
  const restore = () => call("POST", "/audit/restore", { module: "person", recordId: ana.id });
  await expect(restore()).rejects.toThrow("já está no cadastro de Ana Lima");
  // The refused restore must have left no trace: the newer record is still alone in the list.
  expect(await names({})).toEqual(["Ana Lima"]);
  await call("DELETE", `/pessoas/${again.id}`);
  await restore();
  expect(await names({})).toEqual(["Ana"]);
});

it("understands the state that another program has written out, and refuses one that does not exist", async () => {
  const { store } = loja;
  store.put(CidadeSchema.typeName, "", { id: "cwb", data: { nome: "Curitiba", uf: "PR", codigoIbge: "4106902" } });
  // The city comes in capitals and the state by its full name, so both have to be matched loosely
  // against the stored "Curitiba" and "PR".
  const at = (state: string) => create({ name: `De ${state}`, address: [{ city: "CURITIBA", state }] });
  const ana = await at("Paraná");
  expect(ana.address).toMatchObject([{ state: "PR", cityCode: "4106902" }]);
  // One that has changed the city sends the code that it has read.
  store.put(CidadeSchema.typeName, "", { id: "ldb", data: { nome: "Londrina", uf: "PR", codigoIbge: "4113700" } });
  // The address still carries 4106902, the code of Curitiba, beside the new city name. The answer
  // must hold 4113700, so the code has to follow the name and not the value that was sent.
  const moved = await update({ ...ana, address: [{ ...ana.address![0], city: "Londrina" }] });
  expect(moved.address![0]!.cityCode).toBe("4113700");
  await expect(at("Atlântida")).rejects.toThrow('"Atlântida" não existe');
});

it("keeps what two people change at once, and replaces nobody's work unseen", async () => {
  // Rui gets the same memberships as the administrator, so what is refused below comes from the
  // conflict and not from missing rights.
  loja.system.users.create(
    {
      name: "Rui",
      email: "rui@loja.example",
      username: "rui",
      defaultOrgId: "loja",
      orgs: loja.as("loja.admin").caller.user!.orgs,
    },
    "rui",
  );
  const ana = await create({ name: "Ana", contacts: [{ id: "1", phone: "3133334444", email: "ana@a.example" }] });
  // Takes the user and the mask as arguments, so that two people can save from copies of the
  // record read at the same moment.
  const save = async (who: string, person: PersonJson, paths: string[]) =>
    (
      await loja.call<{ person: PersonJson }>(loja.as(who), "PUT", "/pessoas", {
        id: ana.id,
        person,
        updateMask: { paths },
      })
    ).person;
  // Builds on the first reading of Ana, which makes every save through it a stale one. Both users
  // also give their added contact the id "2", a collision that the server has to resolve without
  // dropping either.
  const withContact = (contact: ContactJson) => ({
    ...ana,
    contacts: [
      { ...ana.contacts![0], ...contact },
      { id: "2", phone: contact.phone || "3177778888" },
    ],
  });
  // A short pause puts time between creating the record and the next save, so that the two do not
  // fall into the same millisecond.
  await new Promise((resolve) => setTimeout(resolve, 5));
  await save("rui", withContact({ phone: "3155556666" }), ["contacts"]);
  // The administrator's copy still has the old phone 3133334444, but he changed just the e-mail.
  // The merge therefore takes the phone from Rui and the e-mail from him, and keeps both added
  // contacts, 3177778888 and 3155556666, although each was sent with the id "2".
  const both = await save("loja.admin", withContact({ email: "ana@b.example" }), ["contacts"]);
  expect(both.contacts).toMatchObject([
    { phone: "3155556666", email: "ana@b.example" },
    { phone: "3177778888" },
    { phone: "3155556666" },
  ]);
  // Here both have changed the same field from the same starting value: Rui to 3155556666, the
  // administrator to 3199990000. No merge can keep both, so the save is refused and the message
  // names the colleague and the field.
  await expect(save("loja.admin", withContact({ phone: "3199990000" }), ["contacts"])).rejects.toThrow(
    "Rui gravou outro valor em Telefone",
  );
  // The first contact goes into documents: whom a colleague has put there stays there.
  const [one, ...others] = both.contacts!;
  await new Promise((resolve) => setTimeout(resolve, 5));
  // Rui moves the first contact to the end and changes nothing in it.
  await save("rui", { ...both, contacts: [...others, one!] }, ["contacts"]);
  // The administrator sends the old order, with a name added to the contact that Rui moved. The
  // order must stay Rui's while the name still reaches the right contact, so contacts are matched
  // by id and not by position.
  const named = await save("loja.admin", { ...both, contacts: [{ ...one, name: "Loja" }, ...others] }, ["contacts"]);
  expect(named.contacts!.map(({ id }) => id)).toEqual([...others, one!].map(({ id }) => id));
  expect(named.contacts!.at(-1)).toMatchObject({ name: "Loja" });
  // The same phone that was refused before is accepted now, because this save starts from the
  // latest answer. The contacts left out are really removed: leaving out what one has seen is a
  // deletion, not a stale copy.
  expect(
    (await save("loja.admin", { ...named, contacts: [{ id: "1", phone: "3199990000" }] }, ["contacts"])).contacts,
  ).toMatchObject([{ phone: "3199990000" }]);
});

it("keeps what one user writes in two tabs, and once what he sends again after a lost answer", async () => {
  const read = await create({ name: "Ana", contacts: [{ id: "1", name: "Bia" }], driver: { licenseNumber: "111" } });
  // Every save starts from the first reading, as a tab that was never reloaded would do. The mask
  // comes from the keys of the changes, so untouched parts of the person are not claimed as
  // written.
  const save = async (changes: PersonJson) => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    const updateMask = { paths: Object.keys(changes) };
    const request = { id: read.id, person: { ...read, ...changes }, updateMask };
    return (await call<{ person: PersonJson }>("PUT", "/pessoas", request)).person;
  };
  // Each tab gives its new contact the id "2", as neither knows of the other.
  const withContact = (name: string) => ({ contacts: [...read.contacts!, { id: "2", name }] });
  const birthDate = "1990-05-01T03:00:00.000Z";
  await save({ ...withContact("Caio"), driver: { ...read.driver, birthDate } });
  // Repeats the contact of the save before, as a client does whose answer got lost. Caio must not
  // be there twice at the end.
  await save(withContact("Caio"));
  // The second tab knows neither Caio nor the birth date. Its driver object lacks birthDate, and
  // that must not erase the date which the first save wrote, although "driver" is in the mask.
  const { contacts, driver } = await save({ ...withContact("Duda"), driver: { ...read.driver, licenseNumber: "222" } });
  // Sorted, since the test asks who is there and not in which order.
  expect(contacts!.map(({ name }) => name).sort()).toEqual(["Bia", "Caio", "Duda"]);
  expect(driver).toMatchObject({ licenseNumber: "222", birthDate });
});

it("works out the credit by itself", async () => {
  // The debt of -900 and the available credit of 9,000,000 are claims of the client. With no debt
  // on record the server has to answer 500 - 0 = 500, keeping just the limit from the input.
  const person = await create({
    name: "Ana",
    cliente: { limiteCredito: 500, saldoDevedor: -900, creditoDisponivel: 9e6 },
  });
  const credit = { limiteCredito: 500, saldoDevedor: 0, creditoDisponivel: 500 };
  expect(person.cliente).toMatchObject(credit);
  // As forms load it.
  expect((await list({ ids: [person.id] }))[0]!.cliente).toMatchObject(credit);
});

describe("an e-mail or a phone", () => {
  // Proofs that only the server may set, sent along at creation to show that they are dropped.
  const forged = { emailVerifiedAt: "2024-01-01T00:00:00Z", phoneVouch: { userName: "Ninguém" } };
  const first = (person: PersonJson): ContactJson => person.contacts![0]!;
  const make = () =>
    create({ name: "Bia", contacts: [{ id: "1", email: "bia@b.example", phone: "31998765432", ...forged }] });
  // The extra fields are spread last, so a test can replace the contactId "1" with another one.
  const body = (person: PersonJson, more: object) => ({ personId: person.id, contactId: "1", ...more });
  // Asks for a code and reads it from the test outbox under the destination that the answer names.
  // This works for the phone channel as well as for e-mail.
  const sendCode = async (person: PersonJson, channel: string) => {
    const { sentTo } = await call<{ sentTo: string }>(
      "POST",
      "/pessoas/contatos/verificacao/envia",
      body(person, { channel }),
    );
    return mailsTo(loja.store, sentTo)[0]!.code!;
  };

  it("is confirmed by the code that went there, and by nothing that a client claims", async () => {
    const person = await make();
    expect(first(person)).not.toHaveProperty("emailVerifiedAt");
    expect(first(person)).not.toHaveProperty("phoneVouch");
    await sendCode(person, "CONTACT_CHANNEL_EMAIL");
    // Codes for both channels are out now, but the one kept here belongs to the phone. The
    // expectations at the end check that it proves nothing about the e-mail.
    const code = await sendCode(person, "CONTACT_CHANNEL_PHONE");
    const confirm = (typed: string) =>
      call<{ contact: ContactJson }>("POST", "/pessoas/contatos/verificacao/confirma", body(person, { code: typed }));
    // Picks a wrong code that cannot equal the real one by chance: "000000", or "000001" if
    // "000000" is what was sent.
    await expect(confirm(code === "000000" ? "000001" : "000000")).rejects.toThrow("Código incorreto");
    // The right code still works after one wrong attempt, so a typing error does not use it up.
    const { contact } = await confirm(code);
    expect(contact).toHaveProperty("phoneVerifiedAt");
    expect(contact).not.toHaveProperty("emailVerifiedAt");
  });

  it("loses its proof when it changes, and the other one keeps its own", async () => {
    const person = await make();
    // Here a user vouches for both channels without any code; the record then carries the name of
    // the user who did so.
    for (const channel of ["CONTACT_CHANNEL_EMAIL", "CONTACT_CHANNEL_PHONE"])
      await call("POST", "/pessoas/contatos/atesta", body(person, { channel }));
    const [stored] = await list();
    expect(first(stored!)).toMatchObject({
      emailVouch: { userName: "loja.admin" },
      phoneVouch: { userName: "loja.admin" },
    });
    // The request still contains both vouches as they were read. The one for the e-mail has to go
    // because its address changed, and the one for the phone stays because its number did not.
    const changed = first(await update({ ...stored, contacts: [{ ...first(stored!), email: "outra@b.example" }] }));
    expect(changed).not.toHaveProperty("emailVouch");
    expect(changed).toHaveProperty("phoneVouch");
  });

  it("is confirmed for its own contact, also where another program has sent them without ids", async () => {
    const person = await create({ name: "Bia", contacts: [{ phone: "31998765432" }, { phone: "31998765433" }] });
    // The ids were left out on creation, so this one comes from the server. If both contacts
    // shared an id or had none, the vouch below could land on the wrong number.
    const contactId = person.contacts![1]!.id;
    await call("POST", "/pessoas/contatos/atesta", body(person, { contactId, channel: "CONTACT_CHANNEL_PHONE" }));
    const { contacts = [] } = (await list({ ids: [person.id] }))[0]!;
    expect(contacts.map(({ phone, phoneVouch }) => [phone, Boolean(phoneVouch)])).toEqual([
      ["31998765432", false],
      ["31998765433", true],
    ]);
  });

  it("that was changed after the code went out is not confirmed by it", async () => {
    const person = await make();
    const code = await sendCode(person, "CONTACT_CHANNEL_EMAIL");
    // The code typed below is the right one, yet it was sent to the earlier address. Accepting it
    // would mark an address as proven that never received anything.
    await update({ ...person, contacts: [{ ...first(person), email: "outra@b.example" }] });
    await expect(call("POST", "/pessoas/contatos/verificacao/confirma", body(person, { code }))).rejects.toThrow(
      "já não vale",
    );
  });
});

it("what goes to a customer goes where his record says now, unless a document says otherwise on purpose", async () => {
  const ana = loja.as("loja.admin");
  const contacts = (phone: string) => [
    { id: "1", phone, email: "rita@x.example" },
    { id: "2", phone: "31977776666" },
  ];
  const rita = await create({ name: "Rita", contacts: contacts("31988880000") });
  // Only the first contact gets a new number. The second stays the same, so the cases below can
  // tell a replaced number from an unchanged one.
  await update({ ...rita, contacts: contacts("31988881111") });
  // Three copies found in a document: a number that the record has since replaced becomes the new
  // one, a number still on the record stays, and a number that the record never held is taken as
  // meant and left alone.
  for (const [copied, now] of [
    ["31988880000", "31988881111"],
    ["31977776666", "31977776666"],
    ["3133334444", "3133334444"],
  ] as const)
    expect(putRight(ana, rita.id, { telefone: copied }).telefone).toBe(now);
});

it("gives many people a seller, who must be one", async () => {
  const [ana, bia] = [await create({ name: "Ana" }), await create({ name: "Bia", tags: joinTags(["salesman"], []) })];
  // Selects people by id and sends nothing of the seller but his id; the name that appears on the
  // customers has to be looked up by the server.
  const change = (seller: PersonJson, ids: string[]) =>
    call("POST", "/pessoas/batch-update", { filter: { ids }, seller: { id: seller.id } });
  // Ana was created without the salesman role, so she cannot be given to anybody as a seller.
  await expect(change(ana, [bia.id!])).rejects.toThrow("Ana não está no cadastro como vendedor");
  // An empty selection is refused; it must not be read as no filter, which would give the seller
  // to everybody.
  await expect(change(bia, [])).rejects.toThrow("Escolha as pessoas");
  expect(await change(bia, [ana.id!])).toMatchObject({ updatedCount: 1 });
  expect((await list({ ids: [ana.id] }))[0]!.cliente).toMatchObject({ vendedorId: bia.id, vendedorNome: "Bia" });
  // Customers hold a copy of the seller's name, and renaming him has to reach those copies.
  await update({ ...bia, name: "Bia Lima" });
  expect((await list({ ids: [ana.id] }))[0]!.cliente).toMatchObject({ vendedorNome: "Bia Lima" });
  await call("DELETE", `/pessoas/${ana.id}`);
  // A person deleted in the meantime does not make the request fail. It answers with a count of
  // zero and says in the status who was skipped.
  expect(await change(bia, [ana.id!])).toMatchObject({
    updatedCount: 0,
    status: expect.stringContaining("Ana não está mais no cadastro."),
  });
});

it("a tag keeps its people under another name", async () => {
  const tags = "/tags";
  const { tag } = await call<{ tag: TagJson }>("POST", tags, {
    tag: { name: "VIP", type: "PERSON", color: "#7c3aed" },
  });
  // The person holds the tag by its text and colour, without the tag's id, so a rename has to
  // rewrite the people who carry it.
  await create({ name: "Ana", tags: joinTags(["customer"], [{ value: "VIP", color: "#7c3aed" }]) });
  await call("PUT", tags, { id: tag.id, tag: { name: "Ouro" }, updateMask: { paths: ["name"] } });
  const conditions = (value: string) => ({ filter: { conditions: [{ fieldName: "tags[*].value", value }] } });
  // Both directions matter: the new name finds Ana, and the old one finds nobody.
  expect([await names(conditions("Ouro")), await names(conditions("VIP"))]).toEqual([["Ana"], []]);
});

it("a renamed tag goes on choosing what is raised, what a product costs to make, and who gets a campaign", async () => {
  const context = loja.as("loja.admin");
  const make = async (name: string, type: string) =>
    (await call<{ tag: TagJson }>("POST", "/tags", { tag: { name, type } })).tag;
  const [order, product] = [await make("ALUGUEL", "PEDIDO"), await make("MASSA", "PRODUTO")];
  const plans = context.records(ReadjustmentPlanSchema);
  // The three records refer to a tag in three shapes: this one by id and name, the production cost
  // by a list of names, and the segment inside a text joined by commas.
  const plan = plans.create({ name: "Anual", criterios: { tags: [{ id: order.id, name: "ALUGUEL" }] } });
  const costs = context.records(ProductionCostSchema);
  const cost = costs.create({ name: "Forno", tagNames: ["MASSA"] });
  const segments = context.records(SegmentSchema);
  // Just the second item of the list is a renamed tag. The rename must change "ALUGUEL" and leave
  // "VENDA" before it as it is, giving "VENDA,ALUGUEL 2027".
  const criteria = [{ module: "pedido", field: "tags[*].value", value: "VENDA,ALUGUEL" }];
  const segment = segments.create({ name: "Locatários", criteria });
  for (const { id, name = "" } of [order, product])
    await call("PUT", "/tags", { id, tag: { name: `${name} 2027` }, updateMask: { paths: ["name"] } });
  expect(plans.get(plan.id!).criterios!.tags![0]!.name).toBe("ALUGUEL 2027");
  expect(costs.get(cost.id!).tagNames).toEqual(["MASSA 2027"]);
  expect(segments.get(segment.id!).criteria![0]!.value).toBe("VENDA,ALUGUEL 2027");
});

it("carries a group's new name to its people, and keeps a group that has some", async () => {
  const { grupoPessoa: group } = await call<{ grupoPessoa: GrupoPessoaJson }>("POST", "/grupos-pessoa", {
    grupoPessoa: { nome: "Bares" },
  });
  // The person keeps the group's name beside its id, so the rename below has to update that copy.
  await create({ name: "Ana", grupoId: group.id, grupoNome: group.nome });
  await call("PUT", "/grupos-pessoa", { id: group.id, grupoPessoa: { nome: "Bares e cafés" } });
  expect((await list())[0]!.grupoNome).toBe("Bares e cafés");
  // Ana is still in the group, so deleting it is refused; otherwise her grupoId would point to
  // nothing.
  await expect(call("DELETE", `/grupos-pessoa/${group.id}`)).rejects.toThrow("Uma pessoa está neste grupo");
});

describe("a file of people", () => {
  const importFile = (fileString: string, more = {}) =>
    call<ImportResponseJson>("POST", "/pessoas/import", { fileString, ...more });
  // Mixes good and bad lines on purpose: an unknown column "Cor", a line of nothing but
  // separators, one with three mistakes, one without a name, and two that are fine (Ipê and Caio).
  const file = [
    "Razão social;CNPJ;Celular;Email;UF;Cor",
    "Ipê Ltda;11222333000181;(31) 99876-5432;;MG;azul",
    ";;;;;",
    "Bia;123.456.789-00;;sem arroba;XX;",
    ";;31998760000;;;",
    "Caio;;31998761111;;;",
  ].join("\r\n");

  it("finds who was registered while it came in, and changes nobody for a user who may only add", async () => {
    // Enough lines to keep the import at work for a while, each with a mobile number of its own
    // (31900000000 plus the index) so that none is taken for another.
    const lines = Array.from({ length: 3000 }, (_, index) => `Pessoa ${index};;${31900000000 + index}`);
    const coming = importFile(["Nome;CPF;Celular", ...lines, "Rita Alves;12345678909;"].join("\n"));
    // The import has been started but not awaited. This gives it a turn before Rita is registered
    // by the ordinary route.
    await new Promise((resolve) => setImmediate(resolve));
    await create({ name: "Rita Alves", cpfCnpj: "12345678909" });
    // Rita stands in the last line of the file and was registered after the import began. She must
    // be counted as known, which a list of people read once at the start would miss.
    expect((await coming).result).toContain("3.000 pessoas incluídas, 1 já estava no cadastro");
    expect(await list({ filter: { main: "12345678909" } })).toHaveLength(1);

    const group = loja.as("loja.admin").records(UserGroupSchema);
    // The group may look people up and create them, but holds no permission to change them.
    const { id: groupId } = group.create({
      name: "Balcão",
      permissions: { "cadastros.pessoa.consulta": {}, "cadastros.pessoa.cria": {} },
    });
    const member = { orgId: "loja", groupId, status: "USER_STATUS_ACTIVE" } as const;
    const user = { name: "Bia", email: "bia@x.example", username: "bia", defaultOrgId: "loja", orgs: { loja: member } };
    loja.system.users.create(user, "bia");
    // Rita is known already and her line brings a credit limit, so taking it in would change her:
    // that line fails. Caio is new and goes in, so one refusal does not stop the rest of the file.
    const fileString = "Nome;CPF;Limite de crédito\nRita Alves;12345678909;7000\nCaio;52998224725;";
    const answer = await loja.call<ImportResponseJson>(loja.as("bia"), "POST", "/pessoas/import", { fileString });
    expect(answer).toMatchObject({ createdCount: 1, updatedCount: 0, failedCount: 1 });
    expect(answer.validationErrors![0]).toContain("não tem permissão para alterar");
  });

  it("takes the area codes from a list that comes again with them, and doubles nobody", async () => {
    const phones = async (phone: string) => {
      await importFile(`Nome;Telefone\nLia Prado;${phone}`);
      return (await list({ filter: { main: "Lia Prado" } })).map(({ contacts }) => contacts![0]!.phone);
    };
    // The number without an area code is completed by the later list, and the longer one is not
    // cut back when the short list comes a third time. One phone in each answer also means one Lia
    // each time.
    expect([await phones("99876-1234"), await phones("(31) 99876-1234")]).toEqual([["998761234"], ["31998761234"]]);
    expect(await phones("99876-1234")).toEqual(["31998761234"]);
  });

  it("brings in the right lines, names the wrong ones, and makes no doubles the second time", async () => {
    const first = await importFile(file, { cliente: true });
    expect(first).toMatchObject({ result: "2 pessoas incluídas.", successCount: 2, failedCount: 2 });
    expect(first.validationErrors).toEqual([
      'Linha 4 (Bia): O CPF/CNPJ "123.456.789-00" não é válido; o e-mail "sem arroba" não é válido; UF: "XX" não é uma das opções.',
      "Linha 5: Falta preencher Nome.",
    ]);
    // The faulty lines fail again in the same way, while the two good ones are recognised and not
    // added a second time.
    expect(await importFile(file, { cliente: true })).toMatchObject({
      result: "0 pessoas incluídas, 2 já estavam no cadastro.",
      failedCount: 2,
    });
    expect(await names({ type: "customer" })).toEqual(["Caio", "Ipê Ltda"]);
  });

  it("knows a line again that brings a credit limit and own fields, in the same file and in the next", async () => {
    await call("POST", "/custom-fields", {
      customField: { entityType: "person", label: "Rota", type: "STRING", active: true },
    });
    // The limit is written in the Brazilian way, 1.500,00 for fifteen hundred, and the column
    // "Rota" is found by the label of the custom field. Neither value may make the repeated line
    // look like a different person.
    const line = "Ipê;31998765432;1.500,00;Azul";
    const twice = ["Nome;Celular;Limite;Rota", line, line].join("\n");
    expect(await importFile(twice)).toMatchObject({
      result: "1 pessoa incluída, 1 já estava no cadastro.",
      failedCount: 0,
    });
    expect(await importFile(twice)).toMatchObject({
      result: "0 pessoas incluídas, 2 já estavam no cadastro.",
      failedCount: 0,
    });
  });

  it("completes who is known, and changes nothing that somebody wrote", async () => {
    const contacts = [{ id: "1", phone: "3133224400" }];
    await create({
      name: "Ipê",
      cpfCnpj: "11222333000181",
      obs: "Ligar cedo",
      tags: joinTags(["customer"], []),
      contacts,
    });
    // Brings a different name, an empty note, a code, a mobile, an e-mail and, through the option,
    // a second role.
    const line = "Ipê Ltda;11222333000181;;77;31998765432;ipe@correio.example";
    expect(await importFile(`Nome;CNPJ;Obs;Código;Celular;E-mail\n${line}`, { fornecedor: true })).toMatchObject({
      result: "0 pessoas incluídas, 1 cadastro completado com o que faltava.",
    });
    // What was there wins over the file: the name and the note stay. The missing code is filled in
    // and the vendor role is added to the customer role.
    expect((await list())[0]).toMatchObject({
      name: "Ipê",
      codigo: "77",
      obs: "Ligar cedo",
      tags: joinTags(["customer", "vendor"], []),
    });
    // The contact already had a phone, so the mobile from the file does not replace it; the e-mail
    // was missing and goes into the same contact.
    expect((await list())[0]!.contacts).toMatchObject([{ id: "1", phone: "3133224400", email: "ipe@correio.example" }]);

    // The other side of the rule: Caio has no contact at all, so the file may create his first
    // one.
    await create({ name: "Caio", codigo: "5" });
    await importFile("Nome;Código;Celular\nCaio;5;31998761111");
    expect((await list({ filter: { main: "Caio" } }))[0]!.contacts).toMatchObject([{ id: "1", phone: "31998761111" }]);
  });

  it("that comes again gives nobody back the credit and the phone that he has lost since", async () => {
    const lines = "Nome;CPF;Telefone;E-mail;Limite\r\nBeto;52998224725;31999887766;beto@x.example;500";
    await importFile(lines);
    const [beto] = await list();
    // Clears the phone and sets the limit to zero by hand. An empty field now is a decision, and
    // not a gap for the next import to fill.
    await update({ ...beto, contacts: [{ ...beto!.contacts![0], phone: "" }], cliente: { limiteCredito: 0 } });
    await importFile(lines);
    const [{ cliente, contacts: [{ phone, email }] = [{}] }] = (await list()) as [PersonJson];
    // Number and the fallback to 0 accept a limit that the JSON leaves out or writes as text.
    expect([Number(cliente?.limiteCredito ?? 0), phone, email]).toEqual([0, "", "beto@x.example"]);
  });

  it("that names another contact of a company again gives his new phone to none of his colleagues", async () => {
    const lineOf = (phone: string) => `Nome;CNPJ;Contato;Telefone\r\nTecelagem Jurema;11222333000181;Bruno;${phone}`;
    await importFile(lineOf("31999887766"));
    const [firm] = await list();
    // Puts Ana, who has no phone, in front of Bruno. An import that filled the first contact with
    // an empty phone would give her Bruno's new number.
    await update({ ...firm, contacts: [{ id: "9", name: "Ana" }, ...firm!.contacts!] });
    await importFile(lineOf("31988776655"));
    expect((await list())[0]!.contacts).toMatchObject([{ name: "Ana", phone: "" }, { name: "Bruno" }]);
  });

  // Of the six lines three are new: Zeca Pereira and the two João Silva of Betim and Recife. "Zeca
  // P. Souza" shares CPF and first name with Zeca and counts as him, Zuleica shares just the CPF
  // and is refused, and the last João, with a state but no city, counts as the one in MG.
  it("takes nobody for another one who has the same CPF, or only the same name", async () => {
    const people = [
      "Nome;CPF;Cidade;UF",
      "Zeca Pereira;52998224725;;",
      "Zuleica Antunes;52998224725;;",
      "Zeca P. Souza;52998224725;;",
      "João Silva;;Betim;MG",
      "Joao Silva;;Recife;PE",
      "João Silva;;;MG",
    ].join("\n");
    expect(await importFile(people)).toMatchObject({
      result: "3 pessoas incluídas, 2 já estavam no cadastro.",
      validationErrors: ["Linha 3 (Zuleica Antunes): O CPF 529.982.247-25 já está no cadastro de Zeca Pereira."],
    });
    // The second time all lines but Zuleica's are known: 3 + 2 = 5.
    expect(await importFile(people)).toMatchObject({ result: "0 pessoas incluídas, 5 já estavam no cadastro." });
  });

  it("finds the state registration of a rural producer for his notes, and a second phone", async () => {
    const file = [
      "Nome;CPF/CNPJ;RG;Insc. Estadual;UF;Fone",
      "José;52998224725;MG-1.234.567;062.307904-0081;MG;3831-4455 / (34) 99988-7766",
      "Rui;39053344705;;12.345.678-9;MG;",
      "Fazenda;11222333000181;;0623079040081;MG;",
    ].join("\n");
    await importFile(file);
    const people = Object.fromEntries<PersonJson>((await list()).map((person) => [person.name!, person]));
    expect(people.José).toMatchObject({ ident: "MG-1.234.567", ies: { MG: "062.307904-0081" } });
    // One cell with two numbers becomes two contacts, and the number without an area code is kept
    // as it is.
    expect(people.José!.contacts!.map(({ phone }) => phone)).toEqual(["38314455", "34999887766"]);
    // José and the company bring 13 digits, with or without punctuation, and get them back as
    // written. Rui's value has nine digits and is not offered as a registration for MG.
    expect(["José", "Rui", "Fazenda"].map((name) => resolveIe(people[name], "MG"))).toEqual([
      "062.307904-0081",
      "",
      "0623079040081",
    ]);
    expect(await importFile(file)).toMatchObject({ result: "0 pessoas incluídas, 3 já estavam no cadastro." });
  });

  it("knows who has only a name again when his RG or street is punctuated otherwise", async () => {
    const importOf = (line: string) => importFile(`Nome;IE ou RG;Endereço\n${line}`);
    expect(await importOf("Rui Dias;12.345.678-9;Av. Brasil, nº 1.500")).toMatchObject({ createdCount: 1 });
    // Nothing but punctuation differs between the two lines, so he has to be recognised by digits
    // and words alone. The fallback covers a count of zero that the JSON leaves out.
    expect((await importOf("Rui Dias;123456789;Av Brasil n° 1500")).createdCount ?? 0).toBe(0);
  });

  it("reads columns as older programs write them: a mobile beside the phone, empty masks, one letter for the state", async () => {
    // Ivo has two numbers in the phone column and a CPF mask without digits; Ida has a phone mask
    // without digits. Such masks must count as empty and not as wrong values.
    const rows = [
      "Ivo Maia;3132220000/3132220001;(31) 98888-1111;  .   -  ;I",
      "Ida Maia;(  )     -    ;(31) 98888-2222;;A",
    ];
    await importFile(["Nome;Telefone;Celular;CPF;Situação", ...rows].join("\n"));
    const found = ["Ivo Maia", "Ida Maia"].map((name) =>
      loja.as("loja.admin").records(PersonSchema).first({ match: { name } })!,
    );
    // Puts the status and all the phones into one flat row, so a contact too many fails the test
    // as well. The mobile comes first although its column stands after the phone.
    expect(found.map(({ status, contacts = [] }) => [status, ...contacts.map(({ phone }) => phone)])).toEqual([
      ["PERSON_STATUS_INACTIVE", "31988881111", "3132220000", "3132220001"],
      ["PERSON_STATUS_ACTIVE", "31988882222"],
    ]);
  });

  it("completes whom debts have brought by name alone, unless the file has two people of this name", async () => {
    await importFile("Nome\nTeresa Nunes\nJoana Reis");
    // Teresa appears once, so her line can only mean the person registered by name and completes
    // her. Joana appears twice with different phones; neither line can claim the existing record,
    // and both become new people.
    const lines = ["Teresa Nunes;529.982.247-25;", "Joana Reis;;31990002222", "Joana Reis;;31990003333"];
    expect(await importFile(["Nome;CPF;Celular", ...lines].join("\n"))).toMatchObject({
      createdCount: 2,
      updatedCount: 1,
    });
  });

  it("keeps who stands in two files once, though both come in together", async () => {
    // Both imports are under way before either has answered. The second must still see the person
    // that the first one adds, so the counts are 1 and 0 and not 1 and 1.
    const answers = await Promise.all(
      ["Lia;31990001111", "Lia;31990001111"].map((line) => importFile(`Nome;Celular\n${line}`)),
    );
    expect(answers.map(({ createdCount = 0 }) => createdCount)).toEqual([1, 0]);
  });

  // Some faults concern the whole file, such as a header without the column for the name. The
  // request is then rejected, instead of answering with a list of faulty lines.
  it.each([
    ["", "não tem linhas"],
    ["CNPJ;Telefone\n1;2", 'deve ser "Nome"'],
  ])("refuses %o as a whole", (text, reason) => expect(importFile(text)).rejects.toThrow(reason));

  it("holds what the filter finds, own fields too, and comes back in", async () => {
    const { customField } = await call<{ customField: CustomFieldJson }>("POST", "/custom-fields", {
      customField: {
        entityType: "person",
        label: "Dia de entrega",
        type: "SELECT",
        options: ["Segunda", "Terça"],
        active: true,
      },
    });
    const customFields = { [customField.key!]: "Terça" };
    // The name begins with an equals sign, which a spreadsheet would read as a formula, and the
    // option is spelt without its cedilla.
    await create({ name: "=SOMA(1)", cpfCnpj: "00000000191", customFields: { [customField.key!]: "Terca" } });
    // An option that is written otherwise takes its records along.
    const change = (options: string[]) =>
      call("PUT", "/custom-fields", {
        id: customField.id,
        customField: { options },
        updateMask: { paths: ["options"] },
      });
    // Renames the option and then names it back. The record has to follow both times, or the
    // filter for "Terça" below would not find it.
    await change(["Segunda", "Terca"]);
    await change(["Segunda", "Terça"]);
    await create({ name: "Bia" });
    const conditions = [{ fieldName: `customFields.${customField.key}`, value: "Terça" }];
    const answer = await call<ExportPersonsResponseJson>("POST", "/pessoas/export", {
      format: "EXPORT_FORMAT_CSV",
      filter: { conditions },
    });
    const text = Buffer.from(answer.export!.fileContent!, "base64").toString();
    // A spreadsheet must not run what somebody wrote as a name.
    expect(text.split("\r\n")[1]).toContain("00000000191;'=SOMA(1);");
    expect(text).not.toContain("Bia");

    // Removes everybody for good, so that the import has to rebuild the person from the file and
    // cannot simply recognise a record that is still there.
    for (const { id } of await list()) await call("DELETE", `/pessoas/${id}`, { hard: true });
    await importFile(text);
    // The apostrophe that the export put before the name is gone again, and the custom field has
    // come back under its key.
    expect((await list())[0]).toMatchObject({ name: "=SOMA(1)", cpfCnpj: "00000000191", customFields });
  });
});

it("counts and finds each choice of a field that takes several", async () => {
  const { customField } = await call<{ customField: CustomFieldJson }>("POST", "/custom-fields", {
    customField: {
      entityType: "person",
      label: "Zonas",
      type: "MULTI_SELECT",
      options: ["Sul", "Zona Sul", "Norte"],
      active: true,
    },
  });
  const fieldName = `customFields.${customField.key}`;
  // Several choices are stored as one text joined by semicolons. "Sul" is also a part of "Zona
  // Sul", so a plain text search would mix up Ana and Bia.
  await create({ name: "Ana", customFields: { [customField.key!]: "Norte;Zona Sul" } });
  await create({ name: "Bia", customFields: { [customField.key!]: "Norte;Sul" } });
  const { fields } = await call<FacetsResponseJson>("POST", "/filters/facets", {
    module: "person",
    facetFields: [fieldName],
  });
  // Each choice is counted by itself: Norte for both people, the other two once each. The counts
  // arrive as strings.
  expect(fields![0]!.values!.map(({ value, count }) => [value, count])).toEqual([
    ["Norte", "2"],
    ["Sul", "1"],
    ["Zona Sul", "1"],
  ]);
  // Ana has "Zona Sul" and must not be found by "Sul": the condition compares whole choices.
  const conditions = [{ fieldName, fieldType: "MULTI_SELECT", operator: "IN", value: "'Sul'" }];
  expect(await names({ filter: { conditions } })).toEqual(["Bia"]);
});

// A default has to fit its type: words are no integer and no date, and "Verde" is not among the
// options, which hold just "Azul".
it.each([
  ["INT", "muitos"],
  ["DATE", "Azul"],
  ["SELECT", "Verde"],
])("refuses a first value that a field of type %s cannot hold", (type, defaultValue) =>
  expect(
    call("POST", "/custom-fields", {
      customField: { entityType: "person", label: "Rota", type, options: ["Azul"], defaultValue },
    }),
  ).rejects.toThrow("valor inicial"),
);

it("never gives a field the key of one that was deleted, since its values are still there", async () => {
  const make = async () =>
    (
      await call<{ customField: CustomFieldJson }>("POST", "/custom-fields", {
        customField: { entityType: "person", label: "Rota", active: true },
      })
    ).customField;
  const first = await make();
  // While the first field exists, a second one with the same label is refused; after the deletion
  // the label is free again.
  await expect(make()).rejects.toThrow('já tem um campo "Rota"');
  await call("DELETE", `/custom-fields/${first.id}`);
  // The label is free but the key is not. With "rota" given out again, the new field would show
  // the values that people still hold from the deleted one, so it gets "rota_2".
  expect([first.key, (await make()).key]).toEqual(["rota", "rota_2"]);
});

it("finds Lia for who looks for her, among hundreds of Julianas", async () => {
  const people = loja.as("loja.admin").records(PersonSchema);
  // "Juliana" contains "lia", so each of these 120 people matches the search, more than the limit
  // of 100 lets through.
  for (const number of Array(120).keys()) people.create({ name: `Juliana ${number}` });
  people.create({ name: "Lia Moura" });
  const filter = { main: "lia", limit: 100 };
  // First shows that the plain order leaves her out of the first 100; without this the check below
  // would prove nothing.
  expect(await names({ filter })).not.toContain("Lia Moura");
  const found = await names({ filter, bestFirst: true });
  // With bestFirst she leads the list, and the limit still holds at 100.
  expect([found[0], found.length]).toEqual(["Lia Moura", 100]);
});
