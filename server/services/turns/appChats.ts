/**
 * The apps whose pages talk to agents, by the task of each turn. What is said there is no part of the user's own chat: its
 * events name the app, and neither side breaks off an answer of the other.
 */
export const appsOfTasks = new Map<string, string>();
