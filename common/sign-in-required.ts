/** The code of all that fails because nobody is signed in to the firm's service, or not any more. */
export const SIGN_IN_REQUIRED = 'SIGN_IN_REQUIRED';
