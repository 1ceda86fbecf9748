/** Names by which a shell comes to do something else, or to run something. */
export const OF_THE_SHELL =
  /^(?:PATH|HOME|CDPATH|IFS|ENV|BASH\w*|SHELLOPTS|PROMPT\w*|R?PS\d|GLOB\w+|HIST\w+|FIGNORE|EXECIGNORE|COMP\w+|READLINE\w*|PWD|OLDPWD|DIRSTACK|FUNCNAME|MAIL\w*|TMOUT|ZDOTDIR|FPATH|INPUTRC|OPTIND|(?:READ)?NULLCMD|MODULE_PATH|path|fpath|cdpath|module_path|fignore|histchars)$/;

/** Lists of zsh's own: whoever changes an entry has another program run, or another file meant, by the same word. */
export const LISTS_OF_ZSH =
  /^(?:dis_)?(?:aliases|builtins|commands|functions(?:_source)?|galiases|keymaps|mapfile|modules|nameddirs|options|parameters|patchars|reswords|saliases|termcap|terminfo|userdirs|usergroups|widgets)$/;

/** What programs are given under these names only says how they show things; lower case is a script's own. */
export const ONLY_LOOKS =
  /^(?:LC_\w+|LANG|LANGUAGE|TZ|TERM|COLUMNS|LINES|CI|NO_COLOR|FORCE_COLOR|CLICOLOR\w*|NODE_ENV|DEBUG|(?!.*proxy)[a-z]\w*)$/;
