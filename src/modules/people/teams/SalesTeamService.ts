/*
 * Lists, creates, changes and deletes sales teams through the server's calls. A listed team passes
 * through toRow, which adds a status label and a member count for the grid; edited takes both off
 * again before a team is sent. After a create or update the server's answer becomes the current
 * record.
 */
import { SalesTeamService as calls } from "#schema/sales/team/team_calls.js";
import type { MemberRoleJson, TeamJson, TeamStatusJson } from "#schema/sales/team/team_pb.js";
import { BaseService, type ListParams, type UpdateParams } from "@/core/services/BaseService";

export const teamStatuses: { value: TeamStatusJson; label: string }[] = [
  { value: "TEAM_STATUS_ACTIVE", label: "Ativo" },
  { value: "TEAM_STATUS_INACTIVE", label: "Inativo" },
  { value: "TEAM_STATUS_SUSPENDED", label: "Suspenso" },
];

export const memberRoles: { value: MemberRoleJson; label: string }[] = [
  { value: "MEMBER_ROLE_SALESPERSON", label: "Vendedor" },
  { value: "MEMBER_ROLE_COORDINATOR", label: "Coordenador" },
  { value: "MEMBER_ROLE_SUPERVISOR", label: "Supervisor" },
];

/** A team with what its list shows. */
export interface TeamRow extends TeamJson {
  statusLabel?: string;
  qtdeMembros?: number;
}

/**
 * An unknown or absent status reads "-", and a team without members counts 0.
 */
const toRow = (team: TeamJson): TeamRow => ({
  ...team,
  statusLabel: teamStatuses.find(({ value }) => value === team.status)?.label ?? "-",
  qtdeMembros: team.members?.length ?? 0,
});

export class SalesTeamService extends BaseService<TeamRow> {
  override filterModule = "team";
  override findGridColumns = [
    { name: "name", caption: "Time", width: 260 },
    { name: "managerName", caption: "Gerente", width: 220 },
    { name: "qtdeMembros", caption: "Vendedores", width: 110, allowSorting: false },
    { name: "statusLabel", caption: "Situação", width: 120, allowSorting: false },
    { name: "region", caption: "Região" },
  ];

  constructor() {
    super();
    // Class fields are initialised between super() and this line, so the overrides above and below
    // are in place when the record is set.
    this.setRecord();
  }

  override getModel(): TeamRow {
    return {
      id: null!,
      createdAt: null!,
      updatedAt: null!,
      name: "",
      description: "",
      status: "TEAM_STATUS_ACTIVE",
      managerId: "",
      managerName: "",
      managerEmail: "",
      region: "",
      members: [],
    };
  }

  /**
   * ids is taken out of the filter and put back only when given, so no empty ids key is sent.
   */
  override crudList = async ({ ids, ...filter }: ListParams = {}): Promise<TeamRow[]> => {
    const { teamList = [] } = await this.call(calls.listTeam, { filter: { ...filter, ...(ids && { ids }) } });
    return teamList.map(toRow);
  };

  /**
   * The two underscore names exist just to drop the grid's own fields, which TeamJson does not
   * have.
   */
  private edited({ statusLabel: _1, qtdeMembros: _2, ...team }: TeamRow): TeamJson {
    return team;
  }

  override crudCreate = async () => {
    const { team = {} } = await this.call(calls.createTeam, { team: this.edited(this.record) });
    this.record = team;
    return { record: team };
  };

  override crudUpdate = async (_params?: UpdateParams) => {
    const { team = {} } = await this.call(calls.updateTeam, { id: this.record.id, team: this.edited(this.record) });
    this.record = team;
    return { record: team };
  };

  override crudDelete = async (id = this.record.id) => {
    await this.call(calls.deleteTeam, { id });
    // Reached only when the call succeeds; if it fails, the record stays on screen as it was.
    this.record = {};
    return {};
  };
}
