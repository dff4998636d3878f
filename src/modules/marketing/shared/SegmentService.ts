/*
 * Keeps the audiences of campaigns: segments, which are found by criteria, and lists, whose
 * contacts are stored inside the record. Answers are completed by mapRecord, and mapList adds the
 * texts that the grids show; prepareRecord cleans the record for saving and also the criteria for
 * a count. Changes to contacts happen in memory and run through setContacts, which keeps record,
 * count and contact grid together. They reach the server with the next save, where changedParts
 * narrows them to the contacts that differ.
 */
import { SegmentService as calls } from "#schema/marketing/segment/segment_calls.js";
import type {
  ContactJson,
  CriterionJson,
  FieldDefinitionJson,
  SegmentJson,
} from "#schema/marketing/segment/segment_pb.js";
import type { Criterion } from "@/core/filters/criteria";
import { formatDatetime, toDate } from "@/core/format/dates";
import { escapeHtml } from "@/core/format/html";
import { type AnyRecord, BaseService, type GridColumn } from "@/core/services/BaseService";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { newUuid } from "@/core/services/records";
import { messagePhone } from "@/modules/people/shared/billedAddress";
import { segmentFields } from "./fields";

type SegmentKind = "segment" | "list" | "";

/**
 * All fields are required, as normalizeContact fills the gaps; code such as _findDuplicate relies
 * on `email` being a text.
 */
export type SegmentContact = Required<Omit<ContactJson, "attributes">> & { attributes: Record<string, string> };

export type SegmentRecord = Omit<SegmentJson, "createdAt" | "updatedAt" | "contacts"> & {
  createdAt?: Date | null;
  updatedAt?: Date | null;
  contacts?: SegmentContact[];
  // Formatted values for lists.
  createdAtFormatted?: string;
  updatedAtFormatted?: string;
  criteriaLabels?: string[];
  kindLabel?: string;
  contactsLabel?: string;
};

/** What a person of the register brings along. */
interface Person {
  id?: string;
  name?: string;
  contacts?: { email?: string; phone?: string }[];
  email?: string;
  phone?: string;
}

const kinds: Record<string, string> = { segment: "Segmento", list: "Lista" };
/**
 * Everything but "unsubscribed" counts as active, an empty or absent status too.
 */
const isActive = ({ status }: { status?: string }) => status !== "unsubscribed";
/**
 * The number 0 and false count as blank, but the text "0" does not.
 */
const isBlank = (value: unknown) => value == null || value === 0 || value === false || String(value).trim() === "";

/**
 * A function, so that each contact gets an `attributes` object of its own.
 */
const contactModel = (): SegmentContact => ({
  id: "",
  name: "",
  company: "",
  email: "",
  phone: "",
  attributes: {},
  status: "active",
  unsubscribeToken: "",
  subscribedAt: "",
  unsubscribedAt: "",
  unsubscribeReason: "",
});

/**
 * Copies the known fields only, whether the criterion comes from the filter editor or from the
 * server. The value always becomes text: 30 gives "30", and null gives "".
 */
const normalizeCriteria = ({
  module = "",
  field = "",
  operator,
  filterOperator = "",
  label = "",
  fieldType,
  value,
  lookupValue = "",
}: Criterion | CriterionJson): CriterionJson => ({
  module,
  field,
  operator,
  filterOperator,
  label,
  fieldType,
  value: String(value ?? ""),
  lookupValue,
});

const normalizeDefinition = ({
  name = "",
  label = "",
  type,
  defaultValue = "",
  options,
}: FieldDefinitionJson): FieldDefinitionJson => ({
  name,
  label,
  type: type || "text",
  defaultValue,
  options: options ?? [],
});

/**
 * The two empty entries are meant for operators that read best with a colon, as do those that are
 * absent here.
 */
const words: Record<string, string> = {
  EQUALS: "",
  IN: "",
  CONTAINS: "contém",
  GTE: "a partir de",
  LTE: "até",
  GT: "mais de",
  LT: "menos de",
  BETWEEN: "no período",
};

/** "Cidade contém Ouro Preto" */
export function criterionLabel({ label, field, operator, value, lookupValue }: CriterionJson): string {
  // The readable name of a looked-up value goes before the value itself. Without a field or a
  // value there is no label, and mapList drops the empty text.
  const shown = lookupValue || value;
  if (!field || !shown) return "";
  // "Cadastro há mais de … dias"
  if (label?.includes("…")) return label.replace("…", shown);
  // With the label "Cidade" and the value "Ouro Preto", EQUALS gives "Cidade: Ouro Preto". The
  // label falls back to the field name.
  const word = words[operator ?? ""] ?? "";
  return `${label || field}${word ? ` ${word}` : ":"} ${shown}`;
}

const criteriaColumn = (width: number): GridColumn => ({
  name: "criteriaLabels",
  caption: "Critérios",
  width,
  allowSorting: false,
  cellTemplate: (_cell, { data }) => criteriaCell(data),
});
/**
 * The cell shows a text, so sorting has to go by the number behind it; by the text, "10" would
 * come before "9".
 */
const contactsColumn: GridColumn = {
  name: "contactsLabel",
  sortBy: "contactCount",
  caption: "Contatos",
  width: 110,
  alignment: "right",
};
const changedColumn: GridColumn = {
  name: "updatedAtFormatted",
  sortBy: "updatedAt",
  caption: "Alterado em",
  width: 140,
};

/**
 * Indexed by the kind of the service. The mixed register shows the type, lists leave the criteria
 * out, and segments leave the contact count out.
 */
const columns: Record<SegmentKind, GridColumn[]> = {
  "": [
    { name: "name", caption: "Nome", width: 260 },
    { name: "kindLabel", sortBy: "kind", caption: "Tipo", width: 100 },
    criteriaColumn(340),
    contactsColumn,
    { name: "folderName", caption: "Pasta", width: 140 },
    changedColumn,
  ],
  segment: [{ name: "name", caption: "Segmento", width: 260 }, criteriaColumn(420), changedColumn],
  list: [
    { name: "name", caption: "Lista", width: 260 },
    { name: "description", caption: "Descrição", width: 300 },
    contactsColumn,
    changedColumn,
  ],
};

/** One chip for each criterion; lists have none. */
function criteriaCell({ criteriaLabels = [] }: SegmentRecord): string {
  // The text is escaped here because labels contain values that users typed; the style comes only
  // from the calls below.
  const chip = (text: string, style: string) =>
    `<span style="display:inline-block;margin:1px 4px 1px 0;padding:1px 8px;border-radius:10px;font-size:11px;line-height:16px;white-space:normal;${style}">${escapeHtml(text)}</span>`;
  const info = "background:color-mix(in srgb, var(--info) 14%, transparent);color:var(--info)";
  return criteriaLabels.length
    ? criteriaLabels.map((label) => chip(label, info)).join("")
    : chip("Manual", "background:var(--surface-sunken);color:var(--text-muted)");
}

/** The contacts of one list; they are stored with it. */
export class SegmentContactService extends BaseService<SegmentContact> {
  /**
   * Bound to the `contacts` of its parent, so the rows belong to the segment record and have no
   * server calls of their own here.
   */
  constructor(parent: BaseService<SegmentRecord>) {
    super({ parent, parentField: "contacts" });
    this.findGridColumns = [
      { name: "company", caption: "Empresa", width: 180 },
      { name: "name", caption: "Contato", width: 200 },
      { name: "email", caption: "Email", width: 220 },
      { name: "phone", caption: "Telefone", width: 140 },
      {
        name: "status",
        caption: "Status",
        width: 100,
        customizeText: ({ value }) => (value === "unsubscribed" ? "Saiu" : "Ativo"),
      },
    ];
  }

  override getModel = contactModel;
}

/** Whom campaigns go to: people found by criteria, or a list of contacts. */
export class SegmentService extends BaseCrudService<SegmentRecord> {
  readonly kind: SegmentKind;
  readonly contactSchema: SegmentContactService;

  /**
   * The columns must be chosen by the parameter, since `this.kind` cannot be set before `super`
   * returns.
   */
  constructor(kind: SegmentKind = "") {
    super({
      calls,
      collectionPath: "/marketing/segments",
      entityKey: "segment",
      filterModule: "marketing.segment",
      fields: segmentFields,
      findViewModes: ["list", "report", { id: "mkt-dashboard", icon: "ri-pie-chart-2-line", hint: "Dashboard" }],
      findGridColumns: columns[kind],
      findFilters: [{ name: "main", type: "textbox", width: 340, label: "Buscar por nome ou descrição" }],
    });
    // Must stand before setRecord, as getModel reads `kind`: set later, a new record of the
    // segment register would start as a list.
    this.kind = kind;
    this.contactSchema = new SegmentContactService(this);
    this.setRecord();
  }

  override getModel(): SegmentRecord {
    // A service without a kind makes lists. mapRecord uses the same model, so a stored record that
    // lacks its kind also takes the one of this service.
    return {
      id: "",
      kind: this.kind || "list",
      name: "",
      description: "",
      filters: [],
      tags: [],
      criteria: [],
      contacts: [],
      contactCount: 0,
      contactIds: [],
      customAttributes: {},
      fieldDefinitions: [],
      folderId: "",
      folderName: "",
      createdAt: null,
      updatedAt: null,
    };
  }

  normalizeContact(contact: ContactJson): SegmentContact {
    // Null and undefined are taken out first, or they would overwrite the defaults in the spread.
    // Empty texts stay as they are.
    const known = Object.fromEntries(Object.entries(contact).filter(([, value]) => value != null));
    return { ...contactModel(), ...known };
  }

  /**
   * The nested lists are rebuilt entry by entry, so contacts, criteria and definitions have all
   * their fields from here on. Absent lists become empty ones.
   */
  override mapRecord(received: AnyRecord): SegmentRecord {
    const segment = received as SegmentJson;
    return {
      ...this.getModel(),
      ...segment,
      createdAt: toDate(segment.createdAt),
      updatedAt: toDate(segment.updatedAt),
      contacts: (segment.contacts ?? []).map((contact) => this.normalizeContact(contact)),
      criteria: (segment.criteria ?? []).map(normalizeCriteria),
      fieldDefinitions: (segment.fieldDefinitions ?? []).map(normalizeDefinition),
      contactCount: segment.contactCount ?? 0,
      customAttributes: segment.customAttributes ?? {},
    };
  }

  override mapList(received: AnyRecord[]): SegmentRecord[] {
    return received.map((row) => {
      const segment = this.mapRecord(row);
      const { contacts = [], kind, criteria = [] } = segment;
      // A count of 0 or none is replaced by the number of contacts in the row.
      const contactCount = segment.contactCount || contacts.length;
      // The server's summary wins as a whole. Otherwise it is counted from the contacts at hand:
      // of three, one of them unsubscribed, it gives 3 in total, 2 active and 1 unsubscribed.
      const summary = segment.summary ?? {
        totalContacts: contacts.length,
        activeContacts: contacts.filter(isActive).length,
        unsubscribedContacts: contacts.filter((contact) => !isActive(contact)).length,
        withEmail: contacts.filter(({ email }) => email).length,
        withPhone: contacts.filter(({ phone }) => phone).length,
      };
      return {
        ...segment,
        createdAtFormatted: formatDatetime(segment.createdAt, "DD/MM/YYYY HH:mm"),
        updatedAtFormatted: formatDatetime(segment.updatedAt, "DD/MM/YYYY HH:mm"),
        criteriaLabels: criteria.map(criterionLabel).filter(Boolean),
        kindLabel: kinds[kind ?? ""] ?? "Lista",
        contactsLabel: kind === "segment" ? "Por critério" : String(contactCount),
        contactCount,
        summary,
      };
    });
  }

  override prepareRecord(record: SegmentRecord): AnyRecord {
    // Each contact gets the same fields in the same order, which matters to changedParts, as it
    // compares contacts as JSON text.
    const contacts = (record.contacts ?? []).map(
      ({
        id,
        name,
        email,
        phone,
        attributes,
        status,
        unsubscribeToken,
        subscribedAt,
        unsubscribedAt,
        unsubscribeReason,
      }) => ({
        id: id ?? "",
        name: name ?? "",
        email: email ?? "",
        phone: phone ?? "",
        attributes: attributes ?? {},
        status: status || "active",
        unsubscribeToken: unsubscribeToken ?? "",
        subscribedAt: subscribedAt ?? "",
        unsubscribedAt: unsubscribedAt ?? "",
        unsubscribeReason: unsubscribeReason ?? "",
      }),
    );
    // Blank criteria are dropped before they are normalized, since a 0 or false would already be
    // the text "0" or "false" afterwards and would stay. The count covers active contacts only, so
    // it may be lower than the number of contacts, and contacts without an id are left out of
    // `contactIds`.
    return {
      id: record.id || "",
      kind: record.kind || this.kind,
      name: record.name?.trim() ?? "",
      description: record.description?.trim() ?? "",
      filters: record.filters ?? [],
      tags: record.tags ?? [],
      criteria: (record.criteria ?? []).filter(({ field, value }) => field && !isBlank(value)).map(normalizeCriteria),
      contacts,
      contactCount: contacts.filter(isActive).length,
      contactIds: contacts.flatMap(({ id }) => id || []),
      customAttributes: record.customAttributes ?? {},
      fieldDefinitions: (record.fieldDefinitions ?? []).map(normalizeDefinition),
      folderId: record.folderId ?? "",
      folderName: record.folderName ?? "",
    };
  }

  /** Others may work on the same list: a save brings only the contacts that were added, changed or removed here. */
  override changedParts(member: string, record: AnyRecord, stored: AnyRecord): string[] | undefined {
    if (member !== "contacts") return undefined;
    // Both sides become a map from id to JSON text, so a changed position in the list is no
    // difference, while any changed field is.
    const [now, before] = [record, stored].map(
      ({ contacts }) => new Map((contacts as ContactJson[]).map((contact) => [contact.id!, JSON.stringify(contact)])),
    );
    // With a and b stored, and now a changed, b gone and c new, the result names all three: a
    // missing side gives undefined, which differs from any text. Contacts with an empty id would
    // overwrite each other in the map and cannot be named singly, so one of them is enough to give
    // up the list of parts.
    const ids = new Set([...now!.keys(), ...before!.keys()]);
    return ids.has("")
      ? undefined
      : [...ids].filter((id) => now!.get(id) !== before!.get(id)).map((id) => `contacts[${id}]`);
  }

  // --- Contacts, in memory until the list is saved

  private setContacts(contacts: SegmentContact[]): void {
    // The way for changes to the contacts: the same array goes to the record and to the grid, the
    // count is made anew, and listeners are told last, when all three agree. Pass a new array, as
    // unsubscribeAll still reads the old one afterwards.
    this.record.contacts = contacts;
    this.record.contactCount = contacts.filter(isActive).length;
    this.contactSchema.list = contacts;
    this.dispatch("onRecordChange", this.record);
  }

  private add(contact: ContactJson): SegmentContact {
    // Each new contact starts with the defaults of the fields defined for this list; attributes
    // that came with the contact are replaced.
    const attributes = Object.fromEntries(
      (this.record.fieldDefinitions ?? []).map(({ name = "", defaultValue = "" }) => [name, defaultValue]),
    );
    // An id is made where none came along, so that contacts added by hand can be found by
    // toggleSubscription and told apart in changedParts. A person keeps the id of the register, by
    // which _findDuplicate knows him again.
    const added = this.normalizeContact({ ...contact, id: contact.id || newUuid(), attributes, status: "active" });
    this.setContacts([...(this.record.contacts ?? []), added]);
    return added;
  }

  addEmptyContact(): SegmentContact {
    return this.add({});
  }

  addContactFromPerson(person?: Person | null): SegmentContact | { error: string } | null {
    if (!person) return null;
    const { id = "", name = "", contacts = [] } = person;
    // The person's own address goes first, then the first one among the contacts.
    const email = person.email || contacts.find((contact) => contact.email)?.email || "";
    const phone = person.phone || messagePhone(contacts);
    // Checked before adding, so a refused person leaves the list untouched. The caller must tell
    // three results apart: null without a person, an object with `error`, or the contact added.
    const error = this._findDuplicate(id, email, phone);
    return error ? { error } : this.add({ id, name, email, phone });
  }

  _findDuplicate(id: string, email: string, phone: string): string | null {
    // Id, email and phone are compared for each contact, and the first match decides the message.
    // Empty values are skipped, so two contacts without an email are no duplicates. Case does not
    // matter for the email, but the phone must be written exactly alike.
    for (const contact of this.record.contacts ?? []) {
      if (id && contact.id === id) return "Contato já existe na lista";
      if (email && contact.email.toLowerCase() === email.toLowerCase())
        return `Contato com email "${email}" já existe na lista`;
      if (phone && contact.phone === phone) return `Contato com telefone "${phone}" já existe na lista`;
    }
    return null;
  }

  toggleSubscription(id: string): void {
    const contacts = this.record.contacts ?? [];
    // An unknown id ends here, so listeners hear of no change where there was none.
    if (!contacts.some((contact) => contact.id === id)) return;
    const now = new Date().toISOString();
    // Returns a copy and leaves the old contact as it was. Coming back sets a new subscription
    // date and clears the date of leaving.
    const toggled = (contact: SegmentContact): SegmentContact =>
      isActive(contact)
        ? { ...contact, status: "unsubscribed", unsubscribedAt: now }
        : { ...contact, status: "active", subscribedAt: now, unsubscribedAt: "" };
    this.setContacts(contacts.map((contact) => (contact.id === id ? toggled(contact) : contact)));
  }

  unsubscribeAll(): number {
    const contacts = this.record.contacts ?? [];
    const unsubscribedAt = new Date().toISOString();
    const unsubscribeReason = "Desinscrição em massa pelo administrador";
    // Those who had left before keep their own date and reason; the others share one moment.
    this.setContacts(
      contacts.map((contact) =>
        isActive(contact) ? { ...contact, status: "unsubscribed", unsubscribedAt, unsubscribeReason } : contact,
      ),
    );
    // Counts in the old array, which setContacts did not change, and so tells how many were taken
    // out just now: of five with two already gone it is 3.
    return contacts.filter(isActive).length;
  }

  // --- Whom it stands for

  /** The contacts that a list or a segment stands for now. */
  resolveContacts(id: string) {
    return this.call(calls.resolveContacts, { id });
  }

  /** How many people the criteria would find now, with a few of them. */
  countCriteria(criteria: readonly CriterionJson[]) {
    // Goes through prepareRecord so that the count uses the same criteria as a save would: blank
    // ones are dropped and values become text. The rest of the prepared record is not sent.
    return this.call(calls.count, { criteria: this.prepareRecord({ criteria: [...criteria] }).criteria });
  }
}
