/** An agent has a digital employee work out how a task is done, and by whom. */
export const employeeOrchestrationMethod = "corvane/session/start_employee_orchestration";
