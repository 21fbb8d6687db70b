/** What is longer never reaches the control plane, where each password costs work to compare. */
export const PASSWORD_MAXIMUM_LENGTH = 128;

export const productPasswordTooLong = (password: string): boolean =>
  password.length > PASSWORD_MAXIMUM_LENGTH;
