export {
  changeInvitation,
  issueInvitation,
  listOpenInvitations,
  takeInvitationsTo,
  type Invitation,
} from "./invitationStore.ts";
