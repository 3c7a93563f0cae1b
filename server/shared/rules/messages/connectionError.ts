/** So begins the sentence about a server that could not be reached. What follows are its name and what the system says. */
export const CONNECTION_ERROR = 'Connection error: ';
