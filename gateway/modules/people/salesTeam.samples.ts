/*
 * Creates sample sales teams, only for the size "full", and staffs them with people tagged as
 * salesman. It reads these from the register, so the people must have been created before.
 */
import { PersonSchema } from "#schema/person/person_pb.js";
import { TeamSchema } from "#schema/sales/team/team_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

export const after = ["person"];

const teams = [
  {
    name: "Balcão Savassi",
    region: "Savassi e Funcionários",
    description: "Atende a loja e as retiradas.",
    status: "TEAM_STATUS_ACTIVE",
  },
  {
    name: "Bares e restaurantes",
    region: "Belo Horizonte",
    description: "Visita cada cliente a cada quinze dias.",
    status: "TEAM_STATUS_ACTIVE",
  },
  { name: "Interior", region: "Zona da Mata e Triângulo", description: "", status: "TEAM_STATUS_SUSPENDED" },
] as const;

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const sellers = context
    .records(PersonSchema)
    .list({ conditions: [{ fieldName: "tags[*].value", value: "salesman" }] });
  teams.forEach((team, index) => {
    // Each team takes the next three sellers, the first as manager: team 0 gets sellers 0 to 2,
    // team 2 gets 6 to 8. The last team therefore needs a seventh seller, since `manager.id` is
    // read unconditionally.
    const [manager, ...members] = sellers.slice(index * 3, index * 3 + 3);
    context.records(TeamSchema).create({
      ...team,
      managerId: manager.id,
      managerName: manager.name,
      managerEmail: manager.contacts?.[0]?.email,
      members: members.map(({ id, name }, place) => ({
        personId: id,
        personName: name,
        role: place ? "MEMBER_ROLE_COORDINATOR" : "MEMBER_ROLE_SALESPERSON",
      })),
    });
  });
};
export default sample;
