import type { PersonJson, PersonTagJson } from "#schema/person/person_pb.js";

/** What a person is for the company. A role stands among the person's tags, so that filters find both the same way. */
export const personRoles = [
  { value: "customer", label: "Cliente" },
  { value: "vendor", label: "Fornecedor" },
  { value: "salesman", label: "Vendedor" },
  { value: "transporter", label: "Transportadora" },
  { value: "driver", label: "Motorista" },
  { value: "lead", label: "Lead" },
] as const;

export type PersonRole = (typeof personRoles)[number]["value"];

type Tagged = Pick<PersonJson, "tags">;

const isRole = ({ value }: PersonTagJson) => personRoles.some((role) => role.value === value);

export const hasRole = ({ tags = [] }: Tagged, role: PersonRole): boolean => tags.some(({ value }) => value === role);

/** The person's roles in words, in their usual order. */
export const roleNames = (person: Tagged): string[] =>
  personRoles.filter(({ value }) => hasRole(person, value)).map(({ label }) => label);

/** The tags that users gave. */
export const freeTags = ({ tags = [] }: Tagged): PersonTagJson[] => tags.filter((tag) => !isRole(tag));

/** All tags of a person with these roles and these tags of the user's. */
export const joinTags = (roles: readonly string[], free: readonly PersonTagJson[]): PersonTagJson[] => [
  ...personRoles.filter(({ value }) => roles.includes(value)).map(({ value }) => ({ value, color: "" })),
  ...free,
];
