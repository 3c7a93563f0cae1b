/** What is missing because its file can't be read, and what the user can do about it. */
export default {
  settings:
    'The settings in {file} are missing, as the file can’t be read. Put a saved copy in its place, or delete it to begin anew.',
  card: 'The Plandeck in {file} is missing, as the file can’t be read. Put a saved copy in its place, or delete it.',
  agent:
    'The agent in {file} is missing, as the file is empty or cut off. Put a saved copy in its place, or delete it; a built-in agent then comes back at the next start.',
  memories:
    'The agents’ memories were damaged and have been set aside as {file}. Those that could be read were taken over; documents and libraries are indexed anew. Delete the file when nothing is missing.',
  copy: '{file} is what was left of a damaged file. Enter anew what is missing, and then delete it.',
};
