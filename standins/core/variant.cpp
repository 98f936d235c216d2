// The script of a variant of the library; it holds where a test gives none of its own.
namespace standin {
extern const char* const builtInControl;
const char* const builtInControl = VLK_STANDIN_SCRIPT;
} // namespace standin
