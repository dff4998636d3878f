/** Departments, whose names are copied to conversations. */
import { CaseSchema } from "#schema/supportcenter/case/case_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { bearsName } from "../../core/names.ts";

bearsName({ of: DepartmentSchema, by: CaseSchema, at: "departmentId", name: "departmentName" });
