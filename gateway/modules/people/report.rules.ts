/*
 * Answers report requests for people by passing report name, filter and mail to the shared
 * `reportAnswer` under the module key `person_relatorios`.
 */
import { PersonService } from "#schema/person/person_pb.js";
import { rule } from "../../core/rules.ts";
import { reportAnswer } from "../reports/shared/files.ts";

rule(PersonService.method.report, async ({ tipoRelatorio, listRequest, mail }, context) => ({
  response: await reportAnswer(context, {
    modulo: "person_relatorios",
    name: tipoRelatorio,
    filter: listRequest?.filter,
    mail,
  }),
}));
